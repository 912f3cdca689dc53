#include "qv/cinematic/cicli.h"
#include "qv/state/topic.h"

const TopicMessages CICLI_MESSAGES = {};

bool CinematicCliIsRunning() { return false; }
bool CinematicCliRequestSkip() { return false; }
bool CinematicCliGetCamera(f32, SceneCamera *) { return false; }

// quadric.h - the error of moving a vertex, as the sum of squared distances to planes.
#pragma once
#include "sandbox/builder/model/vec.h"

struct Quadric {  // sums over planes n * x = d
    f64 xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0, dx = 0, dy = 0, dz = 0, dd = 0;

    void Add(const Coord3f & n, f64 d, f64 weight) {
        xx += weight * n.x * n.x, xy += weight * n.x * n.y, xz += weight * n.x * n.z;
        yy += weight * n.y * n.y, yz += weight * n.y * n.z, zz += weight * n.z * n.z;
        dx += weight * n.x * d, dy += weight * n.y * d, dz += weight * n.z * d, dd += weight * d * d;
    }
    void Add(const Quadric & other) {
        xx += other.xx, xy += other.xy, xz += other.xz, yy += other.yy, yz += other.yz, zz += other.zz;
        dx += other.dx, dy += other.dy, dz += other.dz, dd += other.dd;
    }
    void AddPoint(const Coord3f & p, f64 weight) {  // pulls the solution towards a point
        Add({1, 0, 0}, p.x, weight), Add({0, 1, 0}, p.y, weight), Add({0, 0, 1}, p.z, weight);
    }
    f64 Error(const Coord3f & p) const {
        const f64 x = p.x, y = p.y, z = p.z;
        return x * x * xx + y * y * yy + z * z * zz + 2 * (x * y * xy + x * z * xz + y * z * yz) -
               2 * (x * dx + y * dy + z * dz) + dd;
    }
    bool Solve(Coord3f * p) const {
        const f64 a = yy * zz - yz * yz, b = xz * yz - xy * zz, c = xy * yz - xz * yy;
        const f64 determinant = xx * a + xy * b + xz * c;
        const f64 size = xx + yy + zz;
        if (!(std::fabs(determinant) > 1e-9 * size * size * size)) return false;
        const f64 e = xx * zz - xz * xz, f = xy * xz - xx * yz, g = xx * yy - xy * xy;
        *p = {static_cast<f32>((a * dx + b * dy + c * dz) / determinant),
              static_cast<f32>((b * dx + e * dy + f * dz) / determinant),
              static_cast<f32>((c * dx + f * dy + g * dz) / determinant)};
        return true;
    }
};

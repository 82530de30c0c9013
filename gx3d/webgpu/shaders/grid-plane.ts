import { MAX_PULSE_RINGS } from '../layouts.ts'

/** Draws the floor: lines about a pixel wide that fade into the distance, and the rings that pulse on it. */
export const GRID_PLANE_WGSL = /* wgsl */ `
struct GridPlaneUniforms {
  viewProj: mat4x4f,
  cameraEyeAndY: vec4f,
  // Minor and major spacing, start and end of the fog.
  spacingAndFog: vec4f,
  // Minor and major light, half the plane's side, face shade.
  lightingAndExtent: vec4f,
  color: vec4f,
  ringCountAndReach: vec4f,
  // Centre, radius, alpha.
  rings: array<vec4f, ${MAX_PULSE_RINGS}>,
}

struct Ground {
  @builtin(position) position: vec4f,
  @location(0) place: vec2f,
}

const ringColor = vec3f(0.216, 0.851, 0.851);

@group(0) @binding(0) var<uniform> grid: GridPlaneUniforms;

@vertex fn vs_main(@builtin(vertex_index) vertex: u32) -> Ground {
  var corners = array(vec2f(-1, -1), vec2f(-1, 1), vec2f(1, 1), vec2f(-1, -1), vec2f(1, 1), vec2f(1, -1));
  let place = corners[vertex] * max(grid.lightingAndExtent.z, 1);
  return Ground(grid.viewProj * vec4f(place.x, grid.cameraEyeAndY.w, place.y, 1), place);
}

fn lineOf(spacing: f32, place: vec2f, pixel: vec2f) -> f32 {
  let away = abs(fract(place / spacing - 0.5) - 0.5) / max(pixel / spacing, vec2f(0.0001));
  return 1 - min(min(away.x, away.y), 1);
}

@fragment fn fs_main(in: Ground) -> @location(0) vec4f {
  let pixel = max(fwidth(in.place), vec2f(0.0002));
  let minor = max(grid.spacingAndFog.x, 0.05);
  let major = max(grid.spacingAndFog.y, minor);
  let fogStart = grid.spacingAndFog.z;
  let fogEnd = max(grid.spacingAndFog.w + grid.ringCountAndReach.y, fogStart + 1);
  let fog = 1 - smoothstep(fogStart, fogEnd, distance(in.place, grid.cameraEyeAndY.xz));
  let light = max(
    lineOf(minor, in.place, pixel) * grid.lightingAndExtent.x,
    lineOf(major, in.place, pixel) * grid.lightingAndExtent.y,
  );
  var rgb = grid.lightingAndExtent.w + grid.color.rgb * light * fog;
  let rings = min(u32(max(grid.ringCountAndReach.x, 0)), ${MAX_PULSE_RINGS});
  for (var i = 0u; i < rings; i++) {
    let ring = grid.rings[i];
    let away = distance(in.place, ring.xy) - ring.z;
    rgb += ringColor * exp(-14 * away * away) * ring.w * fog * 1.35;
  }
  return vec4f(rgb, 1);
}
`

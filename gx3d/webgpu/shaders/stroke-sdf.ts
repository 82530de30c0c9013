import {
  CORE_EDGE,
  DASH,
  FAINTEST_STROKE,
  HALO_FALLOFF,
  HALO_LIGHT,
  PULSE_BOOST,
  PULSE_FALLOFF,
  PULSE_REST,
} from '../../core/strokes.ts'

/**
 * Draws segments as rectangles that are just large enough for their glow. `fs_main` adds the light of those in the world;
 * `fs_hud` lays those of the screen over the picture.
 */
export const STROKE_SDF_WGSL = /* wgsl */ `
struct StrokeUniforms {
  viewProj: mat4x4f,
  model: mat4x4f,
  // Width and height of the picture, pixel ratio, seconds.
  viewport: vec4f,
}

struct StrokeSegment {
  // A point, and the core's radius.
  p0: vec4f,
  // The other point, and the glow's radius.
  p1: vec4f,
  color: vec4f,
  // Light at either end, mode, place of the pulse.
  lightAndStyle: vec4f,
  // Dash period, feather, space, matrix.
  params: vec4f,
}

struct Stroke {
  @builtin(position) position: vec4f,
  // Along the segment and across it.
  @location(0) place: vec2f,
  // Length, core, glow, feather.
  @location(1) @interpolate(flat) shape: vec4f,
  @location(2) @interpolate(flat) color: vec4f,
  @location(3) @interpolate(flat) lightAndStyle: vec4f,
  // Dash period, and which part of the whole segment is seen.
  @location(4) @interpolate(flat) extra: vec3f,
}

@group(0) @binding(0) var<uniform> frame: StrokeUniforms;
@group(0) @binding(1) var<storage, read> strokeModels: array<mat4x4f>;
@group(0) @binding(2) var<storage, read> segments: array<StrokeSegment>;

const nowhere = Stroke(vec4f(2, 2, 2, 1), vec2f(), vec4f(0, 1, 1, 0), vec4f(), vec4f(), vec3f(14, 0, 1));
const minW = 0.0001;
const depthBias = 0.00015;

fn toPixels(clip: vec4f, size: vec2f) -> vec2f {
  return (vec2f(0.5, -0.5) * clip.xy / clip.w + 0.5) * size;
}

@vertex fn vs_main(@builtin(vertex_index) vertex: u32, @builtin(instance_index) index: u32) -> Stroke {
  let segment = segments[index];
  let size = max(frame.viewport.xy, vec2f(1));
  let dpr = max(frame.viewport.z, 1);
  let onScreen = segment.params.z > 0.5;
  var a = segment.p0.xy * dpr;
  var b = segment.p1.xy * dpr;
  var depths = vec2f();
  var seen = vec2f(0, 1);

  if (!onScreen) {
    let last = arrayLength(&strokeModels) - 1;
    let model = frame.viewProj * frame.model * strokeModels[min(u32(max(segment.params.w, 0)), last)];
    var ca = model * vec4f(segment.p0.xyz, 1);
    var cb = model * vec4f(segment.p1.xyz, 1);
    if (ca.z < 0 && cb.z < 0) { return nowhere; }
    if (ca.z < 0) {
      let t = saturate(ca.z / (ca.z - cb.z));
      ca = vec4f(mix(ca.xy, cb.xy, t), 0, mix(ca.w, cb.w, t));
      seen.x = t;
    } else if (cb.z < 0) {
      let t = saturate(ca.z / (ca.z - cb.z));
      cb = vec4f(mix(ca.xy, cb.xy, t), 0, mix(ca.w, cb.w, t));
      seen.y = t;
    }
    if (ca.w < minW && cb.w < minW) { return nowhere; }
    if (ca.w < minW) {
      let s = saturate((minW - ca.w) / (cb.w - ca.w));
      ca = vec4f(mix(ca.xyz, cb.xyz, s), minW);
      seen.x = mix(seen.x, seen.y, s);
    } else if (cb.w < minW) {
      let s = saturate((minW - ca.w) / (cb.w - ca.w));
      cb = vec4f(mix(ca.xyz, cb.xyz, s), minW);
      seen.y = mix(seen.x, seen.y, s);
    }
    a = toPixels(ca, size);
    b = toPixels(cb, size);
    depths = saturate(vec2f(ca.z / ca.w, cb.z / cb.w));
  }

  let coreR = max(segment.p0.w * dpr, 0.25);
  let glowR = max(segment.p1.w * dpr, 1);
  let pad = coreR + glowR + 1.5;
  if (any(max(a, b) < vec2f(-pad)) || any(min(a, b) > size + pad)) { return nowhere; }

  let length = distance(a, b);
  var direction = vec2f(1, 0);
  if (length > 0.0001) { direction = (b - a) / length; }
  var corners = array(vec2f(0, -1), vec2f(0, 1), vec2f(1, 1), vec2f(0, -1), vec2f(1, 1), vec2f(1, -1));
  let corner = corners[vertex % 6];
  let place = vec2f(mix(-pad, length + pad, corner.x), corner.y * pad);
  let pixel = a + direction * place.x + vec2f(-direction.y, direction.x) * place.y;
  var depth = 0.0;
  if (!onScreen) { depth = max(mix(depths.x, depths.y, saturate(place.x / max(length, 1))) - depthBias, 0); }

  let light = segment.lightAndStyle;
  return Stroke(
    vec4f(pixel.x / size.x * 2 - 1, 1 - pixel.y / size.y * 2, depth, 1),
    place,
    vec4f(length, coreR, glowR, max(segment.params.y, 0) * dpr),
    segment.color,
    vec4f(mix(light.x, light.y, seen.x), mix(light.x, light.y, seen.y), light.zw),
    vec3f(max(segment.params.x, ${DASH.shortestPx}) * dpr, seen),
  );
}

struct Coverage {
  // What the segment covers of the pixel, and how bright it is there.
  share: f32,
  light: f32,
}

fn coverageOf(in: Stroke) -> Coverage {
  let along = in.place.x;
  let length = in.shape.x;
  let feather = in.shape.w;
  let d = distance(vec2f(clamp(along, 0, length), 0), in.place);
  let core = 1 - smoothstep(in.shape.y + ${CORE_EDGE.inner}, in.shape.y + ${CORE_EDGE.outer}, d);
  let g = d / in.shape.z;
  let halo = ${HALO_LIGHT} * exp(-${HALO_FALLOFF} * g * g);
  var u = 0.5;
  if (length > 0.001) { u = saturate(along / length); }

  var pattern = 1.0;
  var boost = 0.0;
  let mode = in.lightAndStyle.z;
  if (mode > 1.5) {
    let away = mix(in.extra.y, in.extra.z, u) - in.lightAndStyle.w;
    let packet = exp(-${PULSE_FALLOFF} * away * away);
    pattern = mix(${PULSE_REST}, 1, packet);
    boost = ${PULSE_BOOST} * packet;
  } else if (mode > 0.5) {
    let phase = fract(along / in.extra.x);
    pattern = (1 - smoothstep(${DASH.ending}, ${DASH.ended}, phase)) * smoothstep(0, ${DASH.begun}, phase);
  }
  var ends = 1.0;
  if (feather > 0.01 && length > 0.01) {
    ends = smoothstep(0, feather, along) * smoothstep(0, feather, length - along);
  }
  let share = ((core + halo) * pattern + (0.9 * core + 1.6 * halo) * boost) * ends;
  return Coverage(share, mix(in.lightAndStyle.x, in.lightAndStyle.y, u));
}

@fragment fn fs_main(in: Stroke) -> @location(0) vec4f {
  let stroke = coverageOf(in);
  let intensity = stroke.share * stroke.light;
  if (intensity <= ${FAINTEST_STROKE} || in.color.a <= ${FAINTEST_STROKE}) { discard; }
  return vec4f(in.color.rgb * intensity, in.color.a);
}

@fragment fn fs_hud(in: Stroke) -> @location(0) vec4f {
  let stroke = coverageOf(in);
  let alpha = saturate(saturate(stroke.share) * in.color.a);
  if (alpha <= 0.001) { discard; }
  return vec4f(saturate(in.color.rgb * stroke.light), alpha);
}
`

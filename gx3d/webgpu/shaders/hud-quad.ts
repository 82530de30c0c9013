/** Draws panels and letters over the picture. */
export const HUD_QUAD_WGSL = /* wgsl */ `
// Width and height of the picture, pixel ratio, seconds.
struct HudUniforms { viewport: vec4f }

struct HudQuad {
  rect: vec4f,
  color: vec4f,
  uvRect: vec4f,
  // Kind, size of the corners, range of the distances in the atlas, and one that nobody reads.
  style: vec4f,
}

struct Pixel {
  @builtin(position) position: vec4f,
  @location(0) place: vec2f,
  @location(1) uv: vec2f,
  @location(2) @interpolate(flat) size: vec2f,
  @location(3) @interpolate(flat) color: vec4f,
  @location(4) @interpolate(flat) style: vec3f,
}

@group(0) @binding(0) var<uniform> frame: HudUniforms;
@group(0) @binding(1) var<storage, read> quads: array<HudQuad>;
@group(0) @binding(2) var atlas: texture_2d<f32>;
@group(0) @binding(3) var linear: sampler;

@vertex fn vs_main(@builtin(vertex_index) vertex: u32, @builtin(instance_index) index: u32) -> Pixel {
  let quad = quads[index];
  let dpr = max(frame.viewport.z, 1);
  var corners = array(vec2f(0, 0), vec2f(0, 1), vec2f(1, 1), vec2f(0, 0), vec2f(1, 1), vec2f(1, 0));
  let corner = corners[vertex];
  let size = max(quad.rect.zw * dpr, vec2f());
  let clip = (quad.rect.xy * dpr + corner * size) / max(frame.viewport.xy, vec2f(1)) * 2 - 1;
  return Pixel(
    vec4f(clip.x, -clip.y, 0, 1),
    corner * size,
    mix(quad.uvRect.xy, quad.uvRect.zw, corner),
    size,
    quad.color,
    vec3f(quad.style.x, quad.style.y * dpr, quad.style.z),
  );
}

@fragment fn fs_main(in: Pixel) -> @location(0) vec4f {
  // Both look at neighbouring pixels, so they stand before all branches.
  let texel = textureSample(atlas, linear, in.uv);
  let uvStep = max(fwidth(in.uv), vec2f(0.00001));

  let kind = in.style.x;
  let corner = in.style.y;
  let size = max(in.size, vec2f(1));
  var coverage = 1.0;
  if (kind > 2.5) {
    coverage = texel.a;
    if (in.style.z > 0.5) {
      let median = max(min(texel.r, texel.g), min(max(texel.r, texel.g), texel.b));
      let unitRange = in.style.z / vec2f(textureDimensions(atlas));
      coverage = saturate(max(0.5 * dot(unitRange, 1 / uvStep), 1) * (median - 0.5) + 0.5);
    }
  } else if (kind > 1.5) {
    let radius = min(corner, min(size.x, size.y) * 0.5);
    let e = abs(in.place - size * 0.5) - (size * 0.5 - radius);
    coverage = 1 - smoothstep(-0.5, 0.75, length(max(e, vec2f())) + min(max(e.x, e.y), 0) - radius);
  } else if (kind > 0.5) {
    let far = size - in.place;
    let side = min(min(in.place.x, far.x), min(in.place.y, far.y));
    let cut = min(far.x + in.place.y, in.place.x + far.y) - corner;
    coverage = smoothstep(-0.5, 0.75, min(side, cut * 0.70710678));
  }
  let alpha = saturate(coverage * in.color.a);
  if (alpha <= 0.001) { discard; }
  return vec4f(in.color.rgb, alpha);
}
`

// Programs that turn a whole picture into another. Each draws one triangle that covers all of it.

const WHOLE_PICTURE = /* wgsl */ `
struct Pixel {
  @builtin(position) position: vec4f,
  @location(0) uv: vec2f,
}

@vertex fn vs_main(@builtin(vertex_index) vertex: u32) -> Pixel {
  let corner = vec2f(f32(vertex & 1), f32(vertex >> 1)) * 2;
  return Pixel(vec4f(corner * 2 - 1, 0, 1), vec2f(corner.x, 1 - corner.y));
}
`

/** Keeps what is bright enough to glow. */
export const BLOOM_EXTRACT_WGSL = /* wgsl */ `${WHOLE_PICTURE}
struct BloomExtractUniforms {
  // Threshold, knee, size of a texel.
  params: vec4f,
  // The brightest light that counts.
  extra: vec4f,
}

@group(0) @binding(0) var<uniform> bloom: BloomExtractUniforms;
@group(0) @binding(1) var source: texture_2d<f32>;
@group(0) @binding(2) var linear: sampler;

fn lightAt(uv: vec2f) -> vec3f {
  return clamp(textureSample(source, linear, uv).rgb, vec3f(), vec3f(max(bloom.extra.x, 1)));
}

fn shareOf(luminance: f32) -> f32 {
  if (luminance <= 0) { return 0; }
  let above = luminance - bloom.params.x;
  let knee = max(bloom.params.y, 0.00001);
  let soft = clamp(above + knee, 0, 2 * knee);
  return min(max(soft * soft / (4 * knee), above) / luminance, 1);
}

@fragment fn fs_main(in: Pixel) -> @location(0) vec4f {
  let h = bloom.params.zw * 0.5;
  let light = 0.25 * (
    lightAt(in.uv - h) + lightAt(in.uv + h) +
    lightAt(in.uv + vec2f(h.x, -h.y)) + lightAt(in.uv + vec2f(-h.x, h.y))
  );
  return vec4f(light * shareOf(dot(light, vec3f(0.2126, 0.7152, 0.0722))), 1);
}
`

/** Halves the glow with `fs_main`, and spreads it out again with `fs_up`. */
export const BLOOM_BLUR_WGSL = /* wgsl */ `${WHOLE_PICTURE}
// Size of a texel, how many of them a step is, and the direction.
struct BloomBlurUniforms { params: vec4f }

@group(0) @binding(0) var<uniform> blur: BloomBlurUniforms;
@group(0) @binding(1) var source: texture_2d<f32>;
@group(0) @binding(2) var linear: sampler;

fn lightAt(uv: vec2f) -> vec3f { return textureSample(source, linear, uv).rgb; }

fn cornersOf(uv: vec2f, d: vec2f) -> vec3f {
  return lightAt(uv - d) + lightAt(uv + d) + lightAt(uv + vec2f(d.x, -d.y)) + lightAt(uv + vec2f(-d.x, d.y));
}

@fragment fn fs_main(in: Pixel) -> @location(0) vec4f {
  let d = blur.params.xy * max(blur.params.z, 0.5);
  return vec4f(0.5 * lightAt(in.uv) + 0.125 * cornersOf(in.uv, d), 1);
}

@fragment fn fs_up(in: Pixel) -> @location(0) vec4f {
  let d = blur.params.xy * max(blur.params.z, 0.5);
  let x = vec2f(2 * d.x, 0);
  let y = vec2f(0, 2 * d.y);
  let sides = lightAt(in.uv - x) + lightAt(in.uv + x) + lightAt(in.uv - y) + lightAt(in.uv + y);
  return vec4f((sides + 2 * cornersOf(in.uv, d)) / 12, 1);
}
`

/** Maps light of any brightness to what the screen can show. */
export const TONEMAP_WGSL = /* wgsl */ `${WHOLE_PICTURE}
struct TonemapUniforms {
  // Exposure, black lift, share of the glow, vignette.
  tone: vec4f,
  // Grain, seconds, size of the picture.
  fx: vec4f,
}

@group(0) @binding(0) var<uniform> look: TonemapUniforms;
@group(0) @binding(1) var scene: texture_2d<f32>;
@group(0) @binding(2) var glow: texture_2d<f32>;
@group(0) @binding(3) var linear: sampler;

@fragment fn fs_main(in: Pixel) -> @location(0) vec4f {
  let light = textureSample(scene, linear, in.uv).rgb + textureSample(glow, linear, in.uv).rgb * look.tone.z;
  let lift = look.tone.y;
  var rgb = lift + (1 - lift) * (1 - exp(-max(light, vec3f()) * look.tone.x));
  let c = in.uv * 2 - 1;
  rgb *= 1 - clamp(dot(c, c) * 0.28 * look.tone.w, 0, 0.42);
  if (look.fx.x > 0.0001) {
    let p = in.uv * look.fx.zw;
    let noise = fract(sin(dot(floor(p), vec2f(127.1, 311.7)) + look.fx.y * 13.7) * 43758.5453);
    let row = select(-0.15, 0.15, fract(p.y * 0.5) < 0.5);
    rgb += (noise - 0.5 + row) * look.fx.x;
  }
  return vec4f(saturate(rgb), 1);
}
`

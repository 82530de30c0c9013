import { INSTANCE_STATE, SELECTION_LIGHT } from '../../core/instanced-batch.ts'

// Programs that draw meshes. All take their vertices from the geometry, and what differs between two meshes from the
// record at the instance's index.

const VERTEX_AND_FRAME = /* wgsl */ `
struct FrameUniforms {
  viewProj: mat4x4f,
  lightDirAndAmbient: vec4f,
  lightColor: vec4f,
}

struct Vertex {
  @location(0) position: vec3f,
  @location(1) normal: vec3f,
  @location(2) color: vec4f,
}

@group(0) @binding(0) var<uniform> frame: FrameUniforms;

fn lightOn(normal: vec3f) -> vec3f {
  let facing = max(dot(normalize(normal), normalize(frame.lightDirAndAmbient.xyz)), 0);
  return frame.lightDirAndAmbient.w + frame.lightColor.rgb * facing;
}
`

/** Draws a mesh that names no program of its own. Programs for `compileShader` take the same bindings and vertices. */
export const DEFAULT_LIT_WGSL = /* wgsl */ `${VERTEX_AND_FRAME}
struct ObjectUniforms {
  model: mat4x4f,
  tint: vec4f,
}

struct Shaded {
  @builtin(position) position: vec4f,
  @location(0) normal: vec3f,
  @location(1) color: vec4f,
}

@group(0) @binding(1) var<storage, read> objects: array<ObjectUniforms>;

@vertex fn vs_main(vertex: Vertex, @builtin(instance_index) index: u32) -> Shaded {
  let model = objects[index].model;
  return Shaded(
    frame.viewProj * (model * vec4f(vertex.position, 1)),
    normalize((model * vec4f(vertex.normal, 0)).xyz),
    vertex.color * objects[index].tint,
  );
}

@fragment fn fs_main(in: Shaded) -> @location(0) vec4f {
  return vec4f(saturate(in.color.rgb * lightOn(in.normal)), in.color.a);
}
`

/** Draws many of the same mesh, brighter than white where their intensity says so. */
export const INSTANCED_MESH_WGSL = /* wgsl */ `${VERTEX_AND_FRAME}
struct InstanceUniforms {
  model: mat4x4f,
  color: vec4f,
  // Intensity, state flags, entity, reserved.
  props: vec4f,
}

struct Shaded {
  @builtin(position) position: vec4f,
  @location(0) normal: vec3f,
  @location(1) color: vec4f,
  @location(2) @interpolate(flat) intensity: f32,
  @location(3) @interpolate(flat) flags: u32,
}

@group(0) @binding(1) var<storage, read> instances: array<InstanceUniforms>;

@vertex fn vs_main(vertex: Vertex, @builtin(instance_index) index: u32) -> Shaded {
  let model = instances[index].model;
  let props = instances[index].props;
  let flags = u32(max(props.y, 0));
  if ((flags & ${INSTANCE_STATE.hidden}) != 0) {
    return Shaded(vec4f(2, 2, 2, 1), vec3f(0, 1, 0), vec4f(), 0, 0);
  }
  return Shaded(
    frame.viewProj * (model * vec4f(vertex.position, 1)),
    normalize((model * vec4f(vertex.normal, 0)).xyz),
    vertex.color * instances[index].color,
    props.x,
    flags,
  );
}

@fragment fn fs_main(in: Shaded) -> @location(0) vec4f {
  var light = lightOn(in.normal);
  if ((in.flags & ${INSTANCE_STATE.unlit}) != 0) { light = vec3f(1); }
  var rgb = in.color.rgb * light * max(in.intensity, 0);
  if ((in.flags & ${INSTANCE_STATE.selected}) != 0) { rgb += vec3f(${SELECTION_LIGHT.join(', ')}); }
  return vec4f(max(rgb, vec3f()), in.color.a);
}
`

/** Draws into each pixel which entity it shows, counted from 1. */
export const PICK_ID_WGSL = /* wgsl */ `
struct PickFrameUniforms { viewProj: mat4x4f }

struct PickObjectUniforms {
  model: mat4x4f,
  // Id, state flags, and two that nobody reads.
  idAndFlags: vec4u,
}

struct Found {
  @builtin(position) position: vec4f,
  @location(0) @interpolate(flat) id: u32,
}

@group(0) @binding(0) var<uniform> frame: PickFrameUniforms;
@group(0) @binding(1) var<storage, read> objects: array<PickObjectUniforms>;

@vertex fn vs_main(@location(0) position: vec3f, @builtin(instance_index) index: u32) -> Found {
  let idAndFlags = objects[index].idAndFlags;
  if ((idAndFlags.y & ${INSTANCE_STATE.hidden}) != 0) { return Found(vec4f(2, 2, 2, 1), 0); }
  return Found(frame.viewProj * (objects[index].model * vec4f(position, 1)), idAndFlags.x);
}

@fragment fn fs_main(in: Found) -> @location(0) u32 { return in.id; }
`

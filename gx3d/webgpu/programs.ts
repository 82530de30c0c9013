/*
 * Compiles the WGSL programs into render pipelines and defines the bind group layouts they share.
 * `makePrograms` starts the groups for meshes, strokes and post-processing together and merges
 * them into one flat record, so a failure in one fails the whole. Each program goes through
 * `compile`, which checks the source, asks for the pipelines and reads the compiler's messages at
 * the same time. Callers' mesh programs take the same path through `compileMeshPipelines`, and
 * `bindGroup` pairs resources with a layout by position.
 */
import { Effect } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import { PipelineCompileError, ShaderCompileError } from '../core/errors.ts'
import { VERTEX, VERTEX_FLOATS } from '../core/geometry.ts'
import { validateWgslSource } from '../core/wgsl-check.ts'
import { unavailable } from './device.ts'
import { GRID_PLANE_WGSL } from './shaders/grid-plane.ts'
import { HUD_QUAD_WGSL } from './shaders/hud-quad.ts'
import { DEFAULT_LIT_WGSL, INSTANCED_MESH_WGSL, PICK_ID_WGSL } from './shaders/mesh.ts'
import { BLOOM_BLUR_WGSL, BLOOM_EXTRACT_WGSL, TONEMAP_WGSL } from './shaders/post-processing.ts'
import { STROKE_SDF_WGSL } from './shaders/stroke-sdf.ts'

/**
 * One for each picture that a scene is drawn into: that of any brightness, or the canvas itself. Both are made at the
 * start, since a frame can't wait for them, and a pipeline that is made at once doesn't tell when it is broken.
 */
export interface ByTarget<A> {
  readonly hdr: A
  readonly canvas: A
}

/**
 * Derived from what `makePrograms` yields, so a pipeline added there appears here by itself.
 */
export type Programs = Effect.Success<ReturnType<typeof makePrograms>>
export type Layouts = ReturnType<typeof makeLayouts>

/**
 * Used both for the light textures and for the pipelines that draw into them; WebGPU rejects a
 * draw whose pipeline format differs from its target.
 */
export const HDR_FORMAT = 'rgba16float'
/**
 * Has to equal the format of the depth texture that `RenderTargets` plans, for the same reason.
 */
const DEPTH_FORMAT = 'depth24plus'

/** Compiles all that the engine draws with, side by side. */
export const makePrograms = (device: GPUDevice, format: GPUTextureFormat) => {
  const layouts = makeLayouts(device)
  const draw = (module: GPUShaderModule, layout: GPUBindGroupLayout, state: PipelineState) =>
    createPipeline(device, layout, module, state)
  const inScene = (module: GPUShaderModule, layout: GPUBindGroupLayout, state: Omit<PipelineState, 'format'>) =>
    forBoth(format, (target) => draw(module, layout, { ...state, format: target }))
  // Reports a shader error of a built-in program as a `PipelineCompileError` with the stage
  // `wgsl-compile`, so these programs fail with one type of error. The default lit program is
  // handled apart and fails through `unavailable`.
  const built = <A>(label: string, source: string, make: Make<A>) =>
    Effect.catchTag(compile(device, label, source, make), 'ShaderCompileError', ({ message }) =>
      Effect.fail(new PipelineCompileError({ label, stage: 'wgsl-compile', reason: message })),
    )

  const meshes = Effect.all(
    {
      lit: Effect.catchTag(
        compileMeshPipelines(device, layouts, format, 'gx3d.default-lit', DEFAULT_LIT_WGSL),
        'ShaderCompileError',
        ({ message }) => unavailable(`Default WGSL shader failed to compile: ${message}`),
      ),
      instanced: built('gx3d.instanced-mesh', INSTANCED_MESH_WGSL, (module) =>
        inScene(module, layouts.mesh, { label: 'gx3d.instanced', stage: 'instanced', ...solidMesh }),
      ),
      pick: built('gx3d.pick-id', PICK_ID_WGSL, (module) =>
        draw(module, layouts.mesh, { label: 'gx3d.pick-id', stage: 'pick-id', format: 'r32uint', ...solidMesh }),
      ),
      grid: built('gx3d.grid-plane', GRID_PLANE_WGSL, (module) =>
        inScene(module, layouts.grid, { label: 'gx3d.grid', stage: 'grid', depth: solidDepth }),
      ),
    },
    { concurrency: 'unbounded' },
  )

  // One module serves two pipelines. World strokes test depth without writing it, so meshes in
  // front hide them but they don't hide one another. HUD strokes have no depth state and use
  // `fs_hud`, and are built for the canvas format only.
  const strokes = built('gx3d.stroke-sdf', STROKE_SDF_WGSL, (module) =>
    Effect.all(
      {
        worldStrokes: inScene(module, layouts.strokes, {
          label: 'gx3d.stroke3d',
          stage: 'stroke3d',
          blend: addedLight,
          depth: { format: DEPTH_FORMAT, depthWriteEnabled: false, depthCompare: 'less-equal' },
        }),
        hudStrokes: draw(module, layouts.strokes, {
          label: 'gx3d.hud-stroke',
          stage: 'hud-stroke',
          format,
          blend: laidOver,
          fragment: 'fs_hud',
        }),
      },
      { concurrency: 'unbounded' },
    ),
  )

  const post = Effect.all(
    {
      bloomExtract: built('gx3d.bloom-extract', BLOOM_EXTRACT_WGSL, (module) =>
        draw(module, layouts.post, { label: 'gx3d.bloom-extract', stage: 'bloom-extract', format: HDR_FORMAT }),
      ),
      blur: built('gx3d.bloom-blur', BLOOM_BLUR_WGSL, (module) => {
        const up = { label: 'gx3d.bloom-up', stage: 'bloom-up', fragment: 'fs_up', blend: sum } as const
        const down = { label: 'gx3d.bloom-down', stage: 'bloom-down' } as const
        // Both are only descriptions of work here; the pipelines are requested when `Effect.all`
        // below runs them.
        const bloomDown = draw(module, layouts.post, { ...down, format: HDR_FORMAT })
        const bloomUp = draw(module, layouts.post, { ...up, format: HDR_FORMAT })
        return Effect.all({ bloomDown, bloomUp }, { concurrency: 'unbounded' })
      }),
      tonemap: built('gx3d.tonemap', TONEMAP_WGSL, (module) =>
        draw(module, layouts.tonemap, { label: 'gx3d.tonemap', stage: 'tonemap', format }),
      ),
      hudQuads: built('gx3d.hud-quad', HUD_QUAD_WGSL, (module) =>
        draw(module, layouts.hudQuads, { label: 'gx3d.hud-quad', stage: 'hud-quad', format, blend: laidOver }),
      ),
    },
    { concurrency: 'unbounded' },
  )

  // Lifts `bloomDown` and `bloomUp` out of `blur`, so that all pipelines lie side by side. Names
  // must differ between the groups, since a later spread silently replaces an earlier key.
  return Effect.map(
    Effect.all([meshes, strokes, post], { concurrency: 'unbounded' }),
    ([meshes, strokes, { blur, ...post }]) => ({ layouts, ...meshes, ...strokes, ...post, ...blur }),
  )
}

/** For the engine's own program and for those of callers. */
export const compileMeshPipelines = (
  device: GPUDevice,
  layouts: Layouts,
  format: GPUTextureFormat,
  label: string,
  code: string,
): Effect.Effect<ByTarget<GPURenderPipeline>, ShaderCompileError | PipelineCompileError> =>
  compile(device, label, code, (module) =>
    forBoth(format, (target) =>
      createPipeline(device, layouts.mesh, module, { label, stage: 'mesh-opaque', format: target, ...solidMesh }),
    ),
  )

type Make<A> = (module: GPUShaderModule) => Effect.Effect<A, PipelineCompileError>

/** Asks for what is made of a program before it knows whether the program is right: a busy card takes long to answer. */
const compile = <A>(
  device: GPUDevice,
  label: string,
  code: string,
  make: Make<A>,
): Effect.Effect<A, PipelineCompileError | ShaderCompileError> =>
  Effect.gen(function* () {
    // Problems found in the source end the work before the device is asked for anything.
    const problems = validateWgslSource(label, code)
    if (problems.length > 0) return yield* new ShaderCompileError({ label, diagnostics: problems })
    const module = device.createShaderModule({ label, code })
    // `Effect.promise` would turn a rejection into a defect, so a failed query counts as no
    // messages and the pipeline's own result decides.
    const messages = Effect.promise(() =>
      module.getCompilationInfo().then(
        (info) => info.messages,
        () => [],
      ),
    )
    // `Effect.exit` turns a failure of `make` into a value. Without it, a broken pipeline would
    // interrupt the wait for the messages that explain why it broke.
    const [made, said] = yield* Effect.all([Effect.exit(make(module)), messages], { concurrency: 'unbounded' })
    const diagnostics = said
      .filter(({ type }) => type === 'error')
      .map(({ lineNum, linePos, message }) =>
        lineNum ? `${label}:${lineNum}:${linePos}: ${message}` : `${label}: ${message}`,
      )
    // Shader errors come before the pipeline's failure, which is often just their consequence and
    // says less.
    if (diagnostics.length > 0) return yield* new ShaderCompileError({ label, diagnostics })
    // Yielding the exit gives its value, or fails with the error that was held back above.
    return yield* made
  })

interface PipelineState {
  readonly label: string
  /** What an error names beside the label. */
  readonly stage: string
  readonly format: GPUTextureFormat
  readonly fragment?: 'fs_main' | 'fs_up' | 'fs_hud'
  readonly blend?: GPUBlendState
  /**
   * Must be left out for pipelines used in passes without a depth attachment, such as those of
   * `PostProcessing`.
   */
  readonly depth?: GPUDepthStencilState
  /** Takes vertices of geometries, and leaves out the backs of their faces. */
  readonly isMesh?: boolean
}

const createPipeline = (
  device: GPUDevice,
  layout: GPUBindGroupLayout,
  module: GPUShaderModule,
  { label, stage, format, fragment = 'fs_main', blend, depth, isMesh = false }: PipelineState,
): Effect.Effect<GPURenderPipeline, PipelineCompileError> =>
  Effect.tryPromise({
    // The layout is explicit instead of `auto`, because a bind group made for an automatic layout
    // fits only its own pipeline. This way extract, down and up can all take groups made with
    // `layouts.post`.
    try: () =>
      device.createRenderPipelineAsync({
        label: `${label}.pipeline`,
        layout: device.createPipelineLayout({ bindGroupLayouts: [layout] }),
        vertex: { module, entryPoint: 'vs_main', buffers: isMesh ? [meshVertices] : [] },
        fragment: { module, entryPoint: fragment, targets: [{ format, ...(blend && { blend }) }] },
        primitive: { topology: 'triangle-list', cullMode: isMesh ? 'back' : 'none' },
        ...(depth && { depthStencil: depth }),
      }),
    catch: (error) => new PipelineCompileError({ label, stage, reason: messageOf(error) }),
  })

const forBoth = <A, E>(format: GPUTextureFormat, make: (format: GPUTextureFormat) => Effect.Effect<A, E>) =>
  Effect.all({ hdr: make(HDR_FORMAT), canvas: make(format) }, { concurrency: 'unbounded' })

/**
 * With `less`, a surface at exactly the depth already stored isn't drawn, so the first of two
 * equal ones stays.
 */
const solidDepth: GPUDepthStencilState = { format: DEPTH_FORMAT, depthWriteEnabled: true, depthCompare: 'less' }
const solidMesh = { isMesh: true, depth: solidDepth }

/**
 * `VERTEX` counts in floats, hence the factor of 4 for bytes. The locations have to match those of
 * the `Vertex` struct in the mesh shaders; the pick program reads only location 0.
 */
const meshVertices: GPUVertexBufferLayout = {
  arrayStride: VERTEX_FLOATS * 4,
  attributes: [
    { shaderLocation: 0, format: 'float32x3', offset: VERTEX.position * 4 },
    { shaderLocation: 1, format: 'float32x3', offset: VERTEX.normal * 4 },
    { shaderLocation: 2, format: 'float32x4', offset: VERTEX.color * 4 },
  ],
}

/** Strokes of the world only ever add light. */
const addedLight: GPUBlendState = {
  color: { srcFactor: 'src-alpha', dstFactor: 'one' },
  alpha: { srcFactor: 'zero', dstFactor: 'one' },
}
/**
 * Ordinary transparency: a colour of 1 at alpha 0.25 over 0.4 gives 0.25 + 0.3 = 0.55. Alpha uses
 * the factor `one`, so a target that is opaque stays so: 0.25 + 0.75 × 1 = 1.
 */
const laidOver: GPUBlendState = {
  color: { srcFactor: 'src-alpha', dstFactor: 'one-minus-src-alpha' },
  alpha: { srcFactor: 'one', dstFactor: 'one-minus-src-alpha' },
}
/**
 * Adds without regard to alpha. It works only if the pass loads its target instead of clearing it,
 * which `adds` in `PostProcessing` sees to.
 */
const sum: GPUBlendState = {
  color: { srcFactor: 'one', dstFactor: 'one' },
  alpha: { srcFactor: 'one', dstFactor: 'one' },
}

/**
 * Empty `texture` and `sampler` entries take WebGPU's defaults: a filterable 2D float texture and
 * a filtering sampler.
 */
const BINDINGS = {
  uniform: { buffer: { type: 'uniform' } },
  storage: { buffer: { type: 'read-only-storage' } },
  texture: { texture: {} },
  sampler: { sampler: {} },
} as const satisfies Record<string, Partial<GPUBindGroupLayoutEntry>>

/** Vertices and pixels see all bindings. */
const EVERYWHERE = 3

/** What each kind of program binds, in its order. */
function makeLayouts(device: GPUDevice) {
  const layout = (...kinds: readonly (keyof typeof BINDINGS)[]) =>
    device.createBindGroupLayout({
      entries: kinds.map((kind, binding) => ({ binding, visibility: EVERYWHERE, ...BINDINGS[kind] })),
    })
  return {
    mesh: layout('uniform', 'storage'),
    strokes: layout('uniform', 'storage', 'storage'),
    grid: layout('uniform'),
    post: layout('uniform', 'texture', 'sampler'),
    tonemap: layout('uniform', 'texture', 'texture', 'sampler'),
    hudQuads: layout('uniform', 'storage', 'texture', 'sampler'),
  }
}

/** Binds resources in the order of a layout. */
export const bindGroup = (
  device: GPUDevice,
  label: string,
  layout: GPUBindGroupLayout,
  ...resources: readonly (GPUBuffer | GPUTextureView | GPUSampler)[]
): GPUBindGroup =>
  device.createBindGroup({
    label,
    layout,
    entries: resources.map((resource, binding) => ({
      binding,
      resource: resource instanceof GPUBuffer ? { buffer: resource } : resource,
    })),
  })

/*
 * Draws boxes and strokes with plain WebGPU calls. The setup runs once: a device, two pipelines
 * over one shader module, the box geometry, and a record buffer with its bind group for each of
 * the three kinds of content. The returned function then writes all records anew, encodes a single
 * render pass and submits it, so the caller can repeat it for each frame.
 */
import { BoxGeometry } from '#gx3d/core/mesh-shapes.ts'

const code = /* wgsl */ `
@group(0) @binding(0) var<storage, read> data: array<f32>;
@vertex fn mesh(@location(0) position: vec3f, @builtin(instance_index) index: u32) -> @builtin(position) vec4f {
  return vec4f(position + vec3f(data[index * 20], 0, 0), 1);
}
@vertex fn stroke(@builtin(vertex_index) vertex: u32, @builtin(instance_index) index: u32) -> @builtin(position) vec4f {
  return vec4f(data[index * 20], f32(vertex), 0, 1);
}
@fragment fn white() -> @location(0) vec4f { return vec4f(1); }
`

/** Has the card draw so many meshes, batches and strokes without any engine. Gives what draws a frame. */
export async function bareFrames(meshes: number, batches: number, boxesEach: number, strokes: number) {
  const adapter = await navigator.gpu.requestAdapter()
  const device = await adapter!.requestDevice()
  const context = document.createElement('canvas').getContext('webgpu')!
  const format = navigator.gpu.getPreferredCanvasFormat()
  context.configure({ device, format })
  const module = device.createShaderModule({ code })
  // Both pipelines and all three bind groups share this explicit layout. With 'auto', a bind group
  // would fit only the pipeline that its layout came from.
  const bindings = device.createBindGroupLayout({
    entries: [{ binding: 0, visibility: 1, buffer: { type: 'read-only-storage' } }],
  })
  const layout = device.createPipelineLayout({ bindGroupLayouts: [bindings] })
  const fragment = { module, targets: [{ format }] }
  const position = { shaderLocation: 0, offset: 0, format: 'float32x3' } as const
  // The shader reads just the position, the first 12 of the 40 bytes of a vertex.
  const buffers = [{ arrayStride: 40, attributes: [position] }]
  const meshPipeline = device.createRenderPipeline({
    layout,
    vertex: { module, entryPoint: 'mesh', buffers },
    fragment,
  })
  const strokePipeline = device.createRenderPipeline({ layout, vertex: { module, entryPoint: 'stroke' }, fragment })

  const fill = (data: Float32Array | Uint16Array, usage: number) => {
    const buffer = device.createBuffer({ size: data.byteLength, usage: usage | GPUBufferUsage.COPY_DST })
    // WebGPU writes whole groups of 4 bytes, so a Uint16Array needs an even number of entries.
    device.queue.writeBuffer(buffer, 0, data)
    return buffer
  }
  const box = BoxGeometry.create()
  const vertices = fill(box.vertices, GPUBufferUsage.VERTEX)
  const indices = fill(box.indices, GPUBufferUsage.INDEX)
  // Lengths in floats: 1000 meshes give 20,000, or 80,000 bytes. No count may be 0, since a
  // storage binding can't be empty.
  const records = [meshes * 20, batches * boxesEach * 24, strokes * 20].map((floats) => {
    const data = new Float32Array(floats)
    const buffer = fill(data, GPUBufferUsage.STORAGE)
    return {
      data,
      buffer,
      group: device.createBindGroup({ layout: bindings, entries: [{ binding: 0, resource: { buffer } }] }),
    }
  })

  return () => {
    for (const { data, buffer } of records) device.queue.writeBuffer(buffer, 0, data)
    const encoder = device.createCommandEncoder()
    const view = context.getCurrentTexture().createView()
    const pass = encoder.beginRenderPass({ colorAttachments: [{ view, loadOp: 'clear', storeOp: 'store' }] })
    pass.setPipeline(meshPipeline)
    pass.setVertexBuffer(0, vertices)
    pass.setIndexBuffer(indices, 'uint16')
    pass.setBindGroup(0, records[0]!.group)
    // The last argument is where instance_index starts: mesh 3 reads data[60].
    for (let i = 0; i < meshes; i++) pass.drawIndexed(box.indices.length, 1, 0, 0, i)
    pass.setBindGroup(0, records[1]!.group)
    // With 250 boxes each, batch 2 covers the instances 500 to 749 in one call.
    for (let b = 0; b < batches; b++) pass.drawIndexed(box.indices.length, boxesEach, 0, 0, b * boxesEach)
    pass.setPipeline(strokePipeline)
    pass.setBindGroup(0, records[2]!.group)
    pass.draw(6, strokes)
    pass.end()
    device.queue.submit([encoder.finish()])
  }
}

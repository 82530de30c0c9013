import { booleanOf, type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { COMPONENT } from './glb-format.ts'

interface Component {
  readonly bytes: number
  readonly read: (view: DataView, at: number) => number
  /** What stands for 1 when the accessor is normalized. */
  readonly one?: number
}

const components: Readonly<Record<number, Component>> = {
  [COMPONENT.byte]: { bytes: 1, read: (view, at) => view.getInt8(at), one: 127 },
  [COMPONENT.ubyte]: { bytes: 1, read: (view, at) => view.getUint8(at), one: 255 },
  [COMPONENT.short]: { bytes: 2, read: (view, at) => view.getInt16(at, true), one: 32767 },
  [COMPONENT.ushort]: { bytes: 2, read: (view, at) => view.getUint16(at, true), one: 65535 },
  [COMPONENT.uint]: { bytes: 4, read: (view, at) => view.getUint32(at, true) },
  [COMPONENT.float]: { bytes: 4, read: (view, at) => view.getFloat32(at, true) },
}
const unknownComponent: Component = { bytes: 4, read: () => 0 }
const sizes: Readonly<Record<string, number>> = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT4: 16 }

/** The lists of numbers in a model's binary part, as its accessors describe them. */
export class GlbAccessors {
  readonly #document: JsonRecord
  readonly #view: DataView

  constructor(document: JsonRecord, bytes: Uint8Array) {
    this.#document = document
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  }

  /** Of each element; 4 when the type isn't known. */
  sizeOf(index: unknown): number {
    return sizes[textOf(entryOf(this.#document.accessors, index)?.type) ?? ''] ?? 4
  }

  /** `size` numbers for each element; nothing when there is no such accessor. Dies when it leads out of the data. */
  read(index: unknown, size: number): Float64Array | undefined {
    const accessor = entryOf(this.#document.accessors, index)
    const slice = entryOf(this.#document.bufferViews, accessor?.bufferView)
    if (!accessor || !slice) return undefined
    const { bytes, read, one } = components[numberOf(accessor.componentType) ?? 0] ?? unknownComponent
    const start = (numberOf(slice.byteOffset) ?? 0) + (numberOf(accessor.byteOffset) ?? 0)
    const stride = numberOf(slice.byteStride) || size * bytes
    const count = numberOf(accessor.count) ?? 0
    // Before any memory is taken: the count is the file's own.
    if (count > 0 && start + (count - 1) * stride + size * bytes > this.#view.byteLength) {
      throw new RangeError('An accessor leads out of the binary chunk')
    }
    const scale = booleanOf(accessor.normalized) && one ? one : 1
    const values = new Float64Array(count * size)
    for (let at = 0; at < values.length; at++) {
      const value = read(this.#view, start + Math.floor(at / size) * stride + (at % size) * bytes) / scale
      values[at] = scale === 1 ? value : Math.max(-1, value)
    }
    return values
  }
}

/** An entry of one of the document's lists, by its number there. */
export function entryOf(list: unknown, index: unknown): JsonRecord | undefined {
  const at = numberOf(index)
  return Array.isArray(list) && at !== undefined ? recordOf(list[at]) : undefined
}

/** Whole numbers are written as integers of 32 bits, others as floats. */
export type Metadata = Record<string, string | number | boolean | string[] | number[]>

export interface Tensor {
  name: string
  /** As GGUF has it: how long a row is comes first. */
  shape: number[]
  data: Float32Array
}

/** The bytes of a GGUF file. */
export function gguf(metadata: Metadata, tensors: Tensor[]): Buffer {
  const u32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer)
  const u64 = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer)
  const text = (value: string) => Buffer.concat([u64(Buffer.byteLength(value)), Buffer.from(value)])
  const typed = (value: Metadata[string]): Buffer[] => {
    if (Array.isArray(value)) {
      // The first item decides the type of the whole array; an empty one is written as numbers
      // with a count of zero.
      const isText = typeof value[0] === 'string'
      return [
        u32(9),
        u32(isText ? 8 : 5),
        u64(value.length),
        ...value.map((item) => (isText ? text(`${item}`) : u32(+item))),
      ]
    }
    if (typeof value === 'string') return [u32(8), text(value)]
    if (typeof value === 'boolean') return [u32(7), Buffer.of(Number(value))]
    return Number.isInteger(value) ? [u32(4), u32(value)] : [u32(6), Buffer.from(Float32Array.of(value).buffer)]
  }
  // Pads with zeros to a multiple of 32: 33 bytes get -33 & 31 = 31 more, which makes 64, while 32
  // bytes get none.
  const aligned = (bytes: Buffer) => Buffer.concat([bytes, Buffer.alloc(-bytes.length & 31)])
  // Takes the whole buffer under the array, so `data` must not be a view of a part of a larger
  // one.
  const weights = tensors.map(({ data }) => aligned(Buffer.from(data.buffer)))
  // Counts from the first weight, not from the start of the file, and includes padding: 3 floats
  // are 12 bytes, padded to 32, so the next tensor is at 32.
  let offset = 0
  const directory = tensors.flatMap(({ name, shape }, index) => {
    const entry = [text(name), u32(shape.length), ...shape.map(u64), u32(0), u64(offset)]
    offset += weights[index]!.length
    return entry
  })
  const header = [Buffer.from('GGUF'), u32(3), u64(tensors.length), u64(Object.keys(metadata).length)]
  const entries = Object.entries(metadata).flatMap(([key, value]) => [text(key), ...typed(value)])
  return Buffer.concat([aligned(Buffer.concat([...header, ...entries, ...directory])), ...weights])
}

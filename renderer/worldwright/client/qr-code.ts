/** QR codes of links, small enough to be read from a screen: bytes only, with the weakest error correction. */

export interface QrMatrix {
  /** Modules on a side. */
  readonly size: number
  /** Row by row; true is dark. */
  readonly modules: readonly boolean[]
}

interface Version {
  readonly number: number
  readonly dataBytes: number
  readonly blocks: number
  readonly correctionBytes: number
  /** Where the small squares are centred, on both axes. */
  readonly alignment: readonly number[]
}

const version = (
  number: number,
  dataBytes: number,
  blocks: number,
  correctionBytes: number,
  ...alignment: readonly number[]
): Version => ({ number, dataBytes, blocks, correctionBytes, alignment })

const versions = [
  version(1, 19, 1, 7),
  version(2, 34, 1, 10, 6, 18),
  version(3, 55, 1, 15, 6, 22),
  version(4, 80, 1, 20, 6, 26),
  version(5, 108, 1, 26, 6, 30),
  version(6, 136, 2, 18, 6, 34),
  version(7, 156, 2, 20, 6, 22, 38),
]
const largest = version(8, 194, 2, 24, 6, 24, 42)

/** Length and kind of the text take 12 bits, the end the rest of two bytes. */
const FRAME_BYTES = 2
const QUIET_ZONE = 4
const INVITE_PIXELS = 176

/** The link that invites others, as text and as picture. */
export const inviteFields = (inviteUrl: string) => ({ inviteUrl, inviteQrSvg: renderQrSvg(inviteUrl, INVITE_PIXELS) })

/** An SVG picture with a white border. */
export function renderQrSvg(text: string, pixels = 180): string {
  const { size, modules } = encodeQrMatrix(text)
  const view = size + 2 * QUIET_ZONE
  const squares = modules.map((dark, index) => {
    const [x, y] = [(index % size) + QUIET_ZONE, Math.floor(index / size) + QUIET_ZONE]
    return dark ? `<rect x="${x}" y="${y}" width="1" height="1"/>` : ''
  })
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" width="${pixels}" height="${pixels}" viewBox="0 0 ${view} ${view}" ` +
    `shape-rendering="crispEdges"><rect width="${view}" height="${view}" fill="#ffffff"/>` +
    `<g fill="#090a0f">${squares.join('')}</g></svg>`
  )
}

/** A text of more than 192 bytes is cut off. */
export function encodeQrMatrix(text: string): QrMatrix {
  const bytes = new TextEncoder().encode(text)
  const fitting = versions.find(({ dataBytes }) => dataBytes >= bytes.length + FRAME_BYTES) ?? largest
  const codewords = withCorrection(dataCodewords(bytes.subarray(0, fitting.dataBytes - FRAME_BYTES), fitting), fitting)

  const { size, modules, isFunction } = functionPatterns(fitting)
  const bits = codewords.flatMap((codeword) => bitsOf(codeword, 8))
  let next = 0
  for (const index of zigzag(size)) {
    if (isFunction[index]) continue
    const inverted = (Math.floor(index / size) + (index % size)) % 2 === 0
    modules[index] = (bits[next++] ?? false) !== inverted
  }
  return { size, modules }
}

function dataCodewords(bytes: Uint8Array, { dataBytes }: Version): number[] {
  const bits = [...bitsOf(0b0100, 4), ...bitsOf(bytes.length, 8), ...[...bytes].flatMap((byte) => bitsOf(byte, 8))]
  bits.push(...bitsOf(0, 4))
  const words = Array.from({ length: bits.length / 8 }, (_, index) => numberOf(bits.slice(index * 8, index * 8 + 8)))
  for (let pad = 0xec; words.length < dataBytes; pad ^= 0xec ^ 0x11) words.push(pad)
  return words
}

/** Data and correction of all blocks in turn, so that a scratch hits each of them only a little. */
function withCorrection(words: readonly number[], { dataBytes, blocks, correctionBytes }: Version): number[] {
  const length = dataBytes / blocks
  const data = Array.from({ length: blocks }, (_, block) => words.slice(block * length, (block + 1) * length))
  const corrections = data.map((block) => reedSolomon(block, correctionBytes))
  const inTurn = (lists: readonly number[][]) =>
    (lists[0] ?? []).flatMap((_, index) => lists.map((list) => list[index] ?? 0))
  return [...inTurn(data), ...inTurn(corrections)]
}

// Numbers of one byte that can be multiplied and divided without a rest

const powers = new Uint8Array(512)
const logarithms = new Uint8Array(256)
for (let exponent = 0, value = 1; exponent < 255; exponent++) {
  powers[exponent] = value
  powers[exponent + 255] = value
  logarithms[value] = exponent
  value = value < 128 ? value * 2 : (value * 2) ^ 0x11d
}
const product = (a: number, b: number) =>
  a === 0 || b === 0 ? 0 : (powers[(logarithms[a] ?? 0) + (logarithms[b] ?? 0)] ?? 0)

/** What is left of the block after a division by (x - 1)(x - 2)(x - 4)… */
function reedSolomon(block: readonly number[], length: number): number[] {
  let generator = [1]
  for (let root = 0; root < length; root++) {
    const shifted = [...generator, 0]
    generator = shifted.map((factor, index) => factor ^ product(generator[index - 1] ?? 0, powers[root] ?? 0))
  }
  const rest = [...block, ...Array<number>(length).fill(0)]
  for (const [start] of block.entries()) {
    const factor = rest[start] ?? 0
    for (const [index, term] of generator.entries())
      rest[start + index] = (rest[start + index] ?? 0) ^ product(term, factor)
  }
  return rest.slice(block.length)
}

// What every code has besides its data

function functionPatterns({ number, alignment }: Version) {
  const size = 17 + 4 * number
  const modules = Array<boolean>(size * size).fill(false)
  const isFunction = Array<boolean>(size * size).fill(false)
  const set = (row: number, column: number, dark: boolean) => {
    if (row < 0 || column < 0 || row >= size || column >= size) return
    modules[row * size + column] = dark
    isFunction[row * size + column] = true
  }
  /** Rings around a centre; the radii of the light ones are given. */
  const square = (row: number, column: number, radius: number, light: readonly number[]) => {
    for (let y = -radius; y <= radius; y++) {
      for (let x = -radius; x <= radius; x++) {
        set(row + y, column + x, !light.includes(Math.max(Math.abs(x), Math.abs(y))))
      }
    }
  }

  for (let index = 0; index < size; index++) {
    set(6, index, index % 2 === 0)
    set(index, 6, index % 2 === 0)
  }
  const last = size - 7
  for (const row of alignment) {
    for (const column of alignment) {
      const isAtFinder = (row === 6 && column === 6) || (row === 6 && column === last) || (row === last && column === 6)
      if (!isAtFinder) square(row, column, 2, [1])
    }
  }
  for (const [row, column] of [[3, 3], [3, size - 4], [size - 4, 3]] as const) square(row, column, 4, [2, 4]) // biome-ignore format: a table

  // Which correction and mask were used: 01 for the weakest correction, 000 for the first mask.
  const format = withRemainder(0b01000, 10, 0x537) ^ 0x5412
  for (let bit = 0; bit < 15; bit++) {
    const dark = ((format >> bit) & 1) === 1
    const near = bit < 6 ? bit : bit + 1
    if (bit < 8) set(near, 8, dark)
    else set(8, bit === 8 ? 7 : 14 - bit, dark)
    if (bit < 8) set(8, size - 1 - bit, dark)
    else set(size - 15 + bit, 8, dark)
  }
  set(size - 8, 8, true)

  if (number >= 7) {
    const told = withRemainder(number, 12, 0x1f25)
    for (let bit = 0; bit < 18; bit++) {
      const dark = ((told >> bit) & 1) === 1
      const [along, across] = [Math.floor(bit / 3), size - 11 + (bit % 3)]
      set(along, across, dark)
      set(across, along, dark)
    }
  }
  return { size, modules, isFunction }
}

/** A number followed by its check digits. */
function withRemainder(value: number, digits: number, generator: number): number {
  let rest = value << digits
  for (let bit = 31 - Math.clz32(rest); bit >= digits; bit--) {
    if ((rest >> bit) & 1) rest ^= generator << (bit - digits)
  }
  return (value << digits) | rest
}

/** The way of the data: from the right in pairs of columns, up and down in turn, past the column of the timing marks. */
function* zigzag(size: number): Generator<number> {
  let isUpwards = true
  for (let right = size - 1; right > 0; right -= 2) {
    if (right === 6) right = 5
    for (let step = 0; step < size; step++) {
      const row = isUpwards ? size - 1 - step : step
      yield row * size + right
      yield row * size + right - 1
    }
    isUpwards = !isUpwards
  }
}

const bitsOf = (value: number, count: number) =>
  Array.from({ length: count }, (_, index) => ((value >> (count - 1 - index)) & 1) === 1)
const numberOf = (bits: readonly boolean[]) => bits.reduce((value, bit) => value * 2 + Number(bit), 0)

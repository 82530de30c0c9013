import { crc32, deflateSync } from 'node:zlib'

type Colour = readonly [red: number, green: number, blue: number]
const red: Colour = [255, 0, 0]
const blue: Colour = [0, 0, 255]

/** A red square that a model with eyes can name. `size` is its side in pixels. */
export const buildSolidPngProbeImage = (size = 64): Buffer => square(size, red, red)

/** Its left half is red, its right half blue. */
export const buildSplitPngProbeImage = (size = 224): Buffer => square(size, red, blue)

function square(size: number, left: Colour, right: Colour): Buffer {
  const side = Math.min(Math.max(Math.floor(size), 1), 512)
  const header = Buffer.alloc(13)
  header.writeUInt32BE(side, 0)
  header.writeUInt32BE(side, 4)
  header.set([8, 2], 8) // 8 bits each for red, green and blue
  const half = Math.floor(side / 2)
  const colours = [Buffer.alloc(half * 3, Buffer.from(left)), Buffer.alloc((side - half) * 3, Buffer.from(right))]
  const row = Buffer.concat([Buffer.of(0), ...colours])
  const pixels = deflateSync(Buffer.alloc(side * row.length, row), { level: 6 })
  const signature = Buffer.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a)
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.of())])
}

function chunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type), data])
  const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  checksum.writeUInt32BE(crc32(content))
  return Buffer.concat([length, content, checksum])
}

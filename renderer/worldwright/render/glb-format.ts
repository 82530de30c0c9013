/** Binary glTF 2.0: a header, then chunks of a length, a type and data. All numbers are little-endian. */

export const GLB_MAGIC = 0x46546c67
export const GLB_VERSION = 2
export const HEADER_BYTES = 12
export const CHUNK_HEADER_BYTES = 8
export const CHUNK = { json: 0x4e4f534a, bin: 0x004e4942 } as const

export const COMPONENT = { byte: 5120, ubyte: 5121, short: 5122, ushort: 5123, uint: 5125, float: 5126 } as const

export const TRIANGLES = 4

import { bytesToHex } from '#shared/text/bytes.ts'

/** "cmd_1f03a9b2c4": every id that the game invents. */
export const randomPrefixedId = (prefix: string) => `${prefix}_${bytesToHex(crypto.getRandomValues(new Uint8Array(5)))}`

/** Bytes that the browser's cryptography takes: not shared with another thread. */
export type Bytes = Uint8Array<ArrayBuffer>

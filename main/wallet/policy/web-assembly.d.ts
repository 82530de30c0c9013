/** What the types of Node leave out. */
declare namespace WebAssembly {
  interface Memory {
    readonly buffer: ArrayBuffer
  }
  interface Instance {
    readonly exports: Readonly<Record<string, unknown>>
  }
  function instantiate(code: Uint8Array, imports: object): Promise<{ readonly instance: Instance }>
}

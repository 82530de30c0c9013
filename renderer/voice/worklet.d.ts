/** What the browser's audio thread has. */
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(name: string, processor: new (options: never) => AudioWorkletProcessor): void

/** The address of a module that is built for a thread of its own. */
declare module '*?worker&url' {
  const address: string
  export default address
}

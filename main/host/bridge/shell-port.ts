/** The way to the main process, which the shell defines for this script alone. The types of payloads are promises. */
export interface ShellPort {
  readonly isMainFrame: boolean
  /** What the window was created with. */
  readonly args: readonly string[]
  /** As Node names it. */
  readonly platform: string
  send(channel: string, payload?: unknown): void
  invoke<Reply>(channel: string, payload?: unknown): Promise<Reply>
  /** Gives the function that ends it. */
  on<Payload>(channel: string, listener: (payload: Payload) => void): () => void
  /** Empty when the file has no known path. */
  pathForFile(file: File): string
}

declare global {
  const shellPort: ShellPort
}

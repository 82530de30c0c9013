import type { EnginePlugin } from '#platform/engine/index.ts'
import type { MenuItem } from '#platform/shell/types.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { EngineHostEvent } from './ipc/host-event.ts'
import type { Invokes } from './ipc/invoke-family.ts'
import type { InferenceTelemetry, RouteTelemetry, StreamProgress } from './ipc/telemetry.ts'

/**
 * What a part of the program brings to the main process, and what it wants to hear of. `Host` is what its plugins need of
 * the engine host. Features start in the order of their list, and end in the opposite one.
 */
export interface Feature<Host = unknown> {
  /** Answers to calls of pages, from `invokeFamily`. */
  readonly invokes?: Invokes
  /** What a person types as a prompt, by the word behind the slash. Gives the reply, or nothing when it has sent a prompt. */
  readonly commands?: Readonly<Record<string, (typed: TypedCommand) => Promise<string | undefined>>>
  readonly plugins?: (host: Host) => readonly EnginePlugin[] | Promise<readonly EnginePlugin[]>
  readonly menu?: { readonly file?: readonly MenuItem[]; readonly view?: readonly MenuItem[] }
  /** Its share of what an opening page gets. */
  state?(): Promise<object>
  /** Its share of the file for support. */
  diagnostics?(): Promise<object>
  onEngineEvent?(event: EngineHostEvent): void
  onPrefsChange?(after: Readonly<DesktopPrefs>, before: Readonly<DesktopPrefs>): void
  /** A local model has answered. */
  onTelemetry?(request: InferenceTelemetry): void
  /** A local model is just answering. */
  onStreamProgress?(progress: StreamProgress): void
  /** Requests are answered there from now on. */
  onInferenceRoute?(route: RouteTelemetry): void
  /** A person comes back to a window. */
  onFocus?(): void
  /** Keeps the computer awake. */
  isBusy?(): boolean
  /** The first window stands. */
  start?(): void | Promise<void>
  close?(): void | Promise<void>
}

/** `/infer list`, as typed. */
export interface TypedCommand {
  readonly text: string
  readonly conversationId: string
  /** Comes when the person interrupts the command, or when the program ends. */
  readonly signal: AbortSignal
}

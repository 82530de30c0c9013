import type { ShellDialogs } from '../types.ts'

export type OpenRequest = Parameters<ShellDialogs['open']>[1]
export type SaveRequest = Parameters<ShellDialogs['save']>[1]
export type MessageRequest = Parameters<ShellDialogs['message']>[1]

/** Some program that asks the user, one question at a time. */
export interface DialogTool {
  /** The chosen paths; none when the user gave up. */
  chooseFiles(request: OpenRequest): Promise<string[]>
  chooseNewFile(request: SaveRequest): Promise<string[]>
  /** The number of the pressed button; null when this tool can't ask such a question. */
  ask(request: MessageRequest): Promise<number> | null
  /** Puts the open question before the user, wherever it was. */
  bringForward(): void
}

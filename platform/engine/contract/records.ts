import type { EngineModelRef, Json, Location } from './common.ts'
import type { RevertedFiles } from './engine.ts'

export interface SessionInfo {
  readonly id: string
  readonly parentID?: string
  readonly title: string
  readonly agent: string
  readonly model?: EngineModelRef
  readonly location: Location
  readonly metadata: Readonly<Record<string, Json>>
  /** Its end was taken back, or what that did to files, and nothing has been said since. */
  readonly canPutBack?: true
  /** Beside `canPutBack`: `revert.unclear` takes these back, too. */
  readonly unclearFiles?: readonly string[]
  /** What its last turn did to files was taken back, but for these, and nothing has been said since. The words have stayed. */
  readonly undone?: RevertedFiles
  /** Epoch milliseconds, as everywhere. */
  readonly time: { readonly created: number; readonly updated: number }
}
export interface PromptFile {
  /** A data URL. */
  readonly uri: string
  readonly source: { readonly type: 'inline' }
  readonly name: string
  /** The message's text tells what the file says: a model that can't take the file does without it. */
  readonly inText?: boolean
}

/** One message of a transcript, as sessions.context gives it. */
export type EngineSessionMessage =
  | { type: 'user'; id: string; text: string; files?: readonly PromptFile[]; time: Times }
  | { type: 'synthetic'; id: string; text: string; metadata?: Readonly<Record<string, Json>>; time: Times }
  /** Never sent to the model. */
  | { type: 'location-switched'; id: string; directory: string; time: Times }
  | AssistantMessage
  /**
   * Replaces what stands before keepID, or before itself. `request` is what the agent was at work on, if the messages
   * that say so were replaced, too.
   */
  | { type: 'compaction'; id: string; summary: string; keepID?: string; request?: string; time: Times }
  /** End of an execution. Its error may come from before the first answer. */
  | {
      type: 'idle'
      id: string
      outcome: 'succeeded' | 'failed' | 'interrupted'
      error?: { readonly message: string; readonly status?: number }
      time: Times
    }
export interface Times {
  readonly created: number
  readonly completed?: number
}
export interface AssistantMessage {
  type: 'assistant'
  id: string
  agent: string
  model: EngineModelRef
  content: AssistantPart[]
  time: Times
  /** The text parts of content once more. */
  parts: readonly { type: 'text'; text: string }[]
  finish?: 'stop' | 'tool_calls' | 'length' | 'content_filter' | 'interrupted' | 'error'
  error?: { readonly message: string; readonly status?: number }
  /** A failed attempt that was tried again; kept for readers, never sent. */
  superseded?: true
  /** Unknown fields of the answer message, sent back unchanged. */
  providerMetadata?: WireExtras
  tokens?: Tokens
  cost?: number
}
export type WireExtras = Readonly<Record<string, Json>>
export type AssistantPart =
  | { type: 'text'; text: string }
  | { type: 'reasoning'; text: string }
  | {
      type: 'tool'
      id: string
      name: string
      input?: Readonly<Record<string, unknown>>
      state: ToolState
      time: { created: number; ran?: number; completed?: number }
      providerMetadata?: WireExtras
    }
  /** Follows the tool part of an ended call. */
  | { type: 'tool-result'; id: string; name: string; result: { type: 'text' | 'error'; value: string } }
export type ToolState =
  /** Arguments still arriving; a stream that breaks off turns it into an error. */
  | { status: 'streaming'; raw: string }
  | { status: 'running'; input: Readonly<Record<string, unknown>> }
  | {
      status: 'completed'
      input: Readonly<Record<string, unknown>>
      content: readonly ResultPart[]
      metadata?: Readonly<Record<string, unknown>>
    }
  | {
      status: 'error'
      input: Readonly<Record<string, unknown>>
      error: { message: string }
      content?: readonly ResultPart[]
      metadata?: Readonly<Record<string, unknown>>
    }
export type ResultPart = { type: 'text'; text: string } | { type: 'file'; uri: string; mime: string; name: string }
export interface Tokens {
  input: number
  output: number
  reasoning: number
  cache: { read: number; write: number }
}

/** What context and compaction hooks see and rewrite; derived from the transcript, always the same for the same messages. */
export type ModelMessage =
  | { id?: string; role: 'user'; content: string | ModelPart[] }
  | { id?: string; role: 'assistant'; content: string | ModelPart[]; providerMetadata?: WireExtras }
  /** One message per assistant message with calls. */
  | { id?: string; role: 'tool'; content: ModelPart[] }
export type ModelPart =
  | { type: 'text'; text: string }
  | { type: 'reasoning'; text: string }
  | { type: 'file'; uri: string; mime: string; name: string; inText?: boolean }
  | { type: 'tool-call'; id: string; name: string; input: unknown; providerMetadata?: WireExtras }
  | { type: 'tool-result'; id: string; name: string; result: ModelResult }
export type ModelResult =
  /** Hooks may leave a plain text. */
  | string
  | { type: 'text'; value: string }
  | { type: 'json'; value: Json }
  | { type: 'error'; value: string }
  | { type: 'content'; value: ResultPart[] }

export type PermissionEffect = 'allow' | 'ask' | 'deny'
export type PermissionReply = 'once' | 'always' | 'reject'
/** In action and resource, "*" matches any run of characters. */
export interface PermissionRule {
  readonly action: string
  readonly resource: string
  readonly effect: PermissionEffect
}
export interface SavedRule {
  readonly id: string
  readonly action: string
  readonly resource: string
}

/** A form field; the page decodes exactly these names. */
export interface QuestionField {
  key: string
  type: 'string' | 'number' | 'integer' | 'boolean' | 'multiselect' | 'external'
  title?: string
  description?: string
  required?: boolean
  hidden?: boolean
  custom?: boolean
  placeholder?: string
  format?: string
  pattern?: string
  url?: string
  when?: { key: string; op: 'eq' | 'neq'; value: string | number | boolean }[]
  minLength?: number
  maxLength?: number
  minimum?: number
  maximum?: number
  minItems?: number
  maxItems?: number
  options?: { value: string; label: string; description?: string }[]
  default?: Json
}
export interface ShellInfo {
  id: string
  sessionID: string
  status: 'running' | 'exited' | 'killed' | 'timeout'
  command: string
  cwd: string
  /** Holds the combined output. */
  file: string
  pid?: number
  exit?: number
  signal?: string
  /** The exit codes of all parts of the command's last pipe, where the shell can tell them. */
  pipe?: readonly number[]
  time: { started: number; completed?: number }
}
/** The engine itself makes the first two. */
export type JobKind = 'shell' | 'subagent' | 'image' | 'video' | 'codemode'
export interface JobInfo {
  id: string
  kind: JobKind
  sessionID: string
  status: 'running' | 'completed' | 'cancelled' | 'error'
  childSessionID?: string
  agent?: string
  description?: string
  title?: string
  command?: string
  shellID?: string
  path?: string
  model?: string
  time: { started: number; completed?: number }
}
export type McpServerConfig =
  | {
      readonly type: 'local'
      readonly command: readonly string[]
      readonly environment?: Readonly<Record<string, string>>
      readonly enabled?: boolean
    }
  | {
      readonly type: 'remote'
      readonly url: string
      readonly headers?: Readonly<Record<string, string>>
      readonly enabled?: boolean
    }
export interface McpServerStatus {
  readonly name: string
  readonly status: 'connected' | 'connecting' | 'disabled' | { readonly type: 'failed'; readonly error: string }
}

import { Schema } from 'effect'
import { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { flag, maybeText, number, text } from '#shared/json/schemas.ts'

/** Live previews of the web pages that agents work on. Lengths are in pixels. */

export const PreviewDeviceMode = Schema.Literals(['fill', 'desktop', 'tablet', 'mobile', 'custom'])
export type PreviewDeviceMode = typeof PreviewDeviceMode.Type

export const PreviewViewport = Schema.Struct({ mode: PreviewDeviceMode, width: number, height: number, rotated: flag })
export interface PreviewViewport extends Schema.Schema.Type<typeof PreviewViewport> {}

/** Where a server runs whose pages can be previewed. */
export const PreviewServerSource = Schema.Literals(['cloud_sandbox', 'desktop_host', 'local'])
export type PreviewServerSource = typeof PreviewServerSource.Type

export const LocalPreviewServer = Schema.Struct({
  port: number,
  host: text,
  url: text,
  pid: Schema.NullOr(number),
  processName: Schema.NullOr(text),
  title: maybeText,
  protocol: Schema.Literals(['http', 'https']),
  source: PreviewServerSource,
})
export interface LocalPreviewServer extends Schema.Schema.Type<typeof LocalPreviewServer> {}

/** The agent's pointer. */
export const AgentCursor = Schema.Struct({
  x: number,
  y: number,
  phase: Schema.Literals(['move', 'click', 'type']),
  label: maybeText,
  sequence: number,
  updatedAtMs: number,
})
export interface AgentCursor extends Schema.Schema.Type<typeof AgentCursor> {}

export const PreviewConsoleEntry = Schema.Struct({
  id: text,
  level: Schema.Literals(['log', 'info', 'warning', 'error']),
  text,
  timestampMs: number,
  url: maybeText,
})
export interface PreviewConsoleEntry extends Schema.Schema.Type<typeof PreviewConsoleEntry> {}

export const PreviewNetworkEntry = Schema.Struct({
  id: text,
  method: text,
  url: text,
  /** Null without an answer. */
  status: Schema.NullOr(number),
  resourceType: maybeText,
  durationMs: Schema.optional(number),
  failed: Schema.optional(flag),
  timestampMs: number,
})
export interface PreviewNetworkEntry extends Schema.Schema.Type<typeof PreviewNetworkEntry> {}

/** A picture of the page. */
export const PreviewFrame = Schema.Struct({
  dataBase64: text,
  mimeType: Schema.Literals(['image/jpeg', 'image/png']),
  width: number,
  height: number,
  seq: number,
  timestampMs: number,
})
export interface PreviewFrame extends Schema.Schema.Type<typeof PreviewFrame> {}

export const BrowserPreviewSession = Schema.Struct({
  id: text,
  /** The chat that it belongs to. */
  sessionId: text,
  url: text,
  title: text,
  status: Schema.Literals(['idle', 'loading', 'ready', 'error', 'closed']),
  error: maybeText,
  canGoBack: flag,
  canGoForward: flag,
  viewport: PreviewViewport,
  /** Who moves the pointer, and how often that has changed. */
  controlOwner: Schema.Literals(['agent', 'human']),
  controllerId: Schema.NullOr(text),
  controlGeneration: number,
  agentCursor: Schema.NullOr(AgentCursor),
  backend: Schema.Literals(['cdp', 'tunnel', 'http_snapshot']),
  frame: Schema.NullOr(PreviewFrame),
  consoleLogs: Schema.Array(PreviewConsoleEntry),
  networkLogs: Schema.Array(PreviewNetworkEntry),
  updatedAtMs: number,
})
export interface BrowserPreviewSession extends Schema.Schema.Type<typeof BrowserPreviewSession> {}

export const PreviewRect = Schema.Struct({ x: number, y: number, width: number, height: number })
export interface PreviewRect extends Schema.Schema.Type<typeof PreviewRect> {}

/** An element that the person has picked. */
export const PreviewElementSelection = Schema.Struct({
  selector: text,
  tagName: text,
  id: maybeText,
  classes: Schema.Array(text),
  textPreview: text,
  role: maybeText,
  ariaLabel: maybeText,
  rect: PreviewRect,
  outerHtmlSnippet: maybeText,
  url: text,
})
export interface PreviewElementSelection extends Schema.Schema.Type<typeof PreviewElementSelection> {}

/** What a preview hands to the composer. */
export const PreviewContextChip = Schema.Struct({
  id: text,
  kind: Schema.Literals(['element', 'region', 'annotation']),
  label: text,
  url: text,
  selector: maybeText,
  tagName: maybeText,
  textPreview: maybeText,
  note: maybeText,
  rect: Schema.optional(PreviewRect),
  imageAttachment: Schema.optional(ImageAttachment),
})
export interface PreviewContextChip extends Schema.Schema.Type<typeof PreviewContextChip> {}

/** A page that an agent has written, and what was found when it was tried. */
export const HtmlArtifactRecord = Schema.Struct({
  id: text,
  title: text,
  html: text,
  height: number,
  width: Schema.optional(number),
  verified: flag,
  /** `static` has only read the page, not run it. */
  verifiedBy: Schema.Literals(['chromium', 'static']),
  consoleErrors: Schema.Array(text),
  /** How many were put into the page's own text. */
  inlinedAssets: number,
  csp: text,
  createdAtMs: number,
})
export interface HtmlArtifactRecord extends Schema.Schema.Type<typeof HtmlArtifactRecord> {}

/*
 * Offers two reading tools, each only if the neighbour that does its work is present; otherwise
 * the list is empty and the model never sees the tool. Both do their checks first and then run the
 * work through toolWork. The map tool limits how many landmarks go out, and the PDF tool gets the
 * path from the engine's permission step and a budget from the session's model.
 */
import { Effect, Schema } from 'effect'
import { EngineToolError, type ToolContext, type ToolDefinition } from '#platform/engine/index.ts'
import { isElsewhere } from '../calls/call-scene.ts'
import type { HarnessPluginContext } from '../context.ts'
import { roomForNotes } from '../core/tool-results.ts'
import { toolOutputSpillBudgetFor } from '../prompt/agent-profile.ts'
import { toolWork } from './tool-work.ts'

const fewestLandmarks = 5
const mostLandmarks = 100
const usualLandmarks = 40

const Landmarks = Schema.Struct({ maxLandmarks: Schema.optional(Schema.Finite) })

export function workspaceMapTool(harness: HarnessPluginContext): readonly ToolDefinition[] {
  const { neighbours, options, sessionCwd } = harness
  const { workspaceIndex } = neighbours
  if (!workspaceIndex) return []
  return [
    {
      name: 'workspace_map',
      description: 'Return cached Merkle+SimHash workspace structural landmarks.',
      options: { readOnly: true },
      input: Landmarks,
      execute: Effect.fnUntraced(function* ({ maxLandmarks }: typeof Landmarks.Type, { sessionID }: ToolContext) {
        // Comes before the index is built, since a session that works on another computer would
        // otherwise get a map of this one.
        if (isElsewhere(harness, sessionID)) {
          const message = "`workspace_map` can't reach the computer where this session works. Use `glob` or `shell`."
          return yield* new EngineToolError({ message })
        }
        // Rounds down, then limits: 7.9 becomes 7, 2 becomes 5 and 500 becomes 100. An omitted
        // number stays undefined, which leaves the choice to the index builder; the cut to 40
        // follows below.
        const wanted =
          maxLandmarks === undefined
            ? undefined
            : Math.min(Math.max(Math.floor(maxLandmarks), fewestLandmarks), mostLandmarks)
        const index = yield* toolWork(() =>
          workspaceIndex.buildWorkspaceIndex(sessionCwd(sessionID), {
            indexRootDir: options.indexDir,
            maxLandmarks: wanted,
          }),
        )
        // Names the fields one by one, so whatever else the index holds stays out of the model's
        // window.
        const { workspaceRoot, fileCount, dirCount, mode, elapsedMs, merkleRoot, simhash256 } = index
        // Cuts here as well, so the limit holds even if the index comes back with more landmarks
        // than were wanted.
        const landmarks = index.landmarks.slice(0, wanted ?? usualLandmarks)
        const map = { workspaceRoot, fileCount, dirCount, mode, elapsedMs, merkleRoot, simhash256, landmarks }
        return { content: JSON.stringify(map, null, 2) }
      }),
    },
  ]
}

const Pdf = Schema.Struct({
  path: Schema.String,
  mode: Schema.optional(Schema.Literals(['text', 'info', 'search', 'visual'])),
  pages: Schema.optional(Schema.String),
  query: Schema.optional(Schema.String),
  dpi: Schema.optional(Schema.Finite),
  maxChars: Schema.optional(Schema.Finite),
})

export function createReadPdfTool({
  engine,
  neighbours,
  providerAndContext,
}: HarnessPluginContext): readonly ToolDefinition[] {
  const { pdf } = neighbours
  if (!pdf) return []
  return [
    {
      name: 'read_pdf',
      description:
        'Inspect, search, extract layout-accurate Unicode text from, or visually render pages of a PDF file (handles Chromium/Skia/Figma CID-keyed ToUnicode fonts, multi-page documents, and visual/scanned PDFs). Modes: `text` (default; supports `pages` e.g. "1-5" or "2,4"), `info` (metadata, pageCount, outline/TOC, per-page text/image stats), `search` (full-text search with `query` returning page numbers & snippets), `visual` (renders requested `pages` up to 6 as PNG images for diagrams/Figma boards/scans).',
      options: { readOnly: true },
      input: Pdf,
      execute: Effect.fnUntraced(function* (input: typeof Pdf.Type, context: ToolContext) {
        // A blank path becomes an empty string and asks for no permission. Any other path goes on
        // as openPath returns it, not as the model wrote it.
        const path = input.path.trim() && (yield* engine.permission.openPath(context, 'read', input.path))
        const { contextTokens, providerID } = providerAndContext(context.sessionID)
        // Below, a number of characters is held against a number of tokens on purpose: at about
        // four characters to a token, as many characters as the window has tokens fill a quarter
        // of it.
        const { thresholdChars, thresholdLines } = toolOutputSpillBudgetFor(providerID, contextTokens)
        // Of what takes up more than a quarter of the window, the engine leaves out the middle.
        const budget = { thresholdChars: Math.min(thresholdChars, contextTokens - roomForNotes), thresholdLines }
        // The path must stand behind the spread input, or the model's own spelling would replace
        // the one that openPath returned. The signal lets the reading be broken off.
        return yield* toolWork((signal) =>
          pdf.read({ ...input, path }, { cwd: context.location.directory, providerID, signal, budget }),
        )
      }),
    },
  ]
}

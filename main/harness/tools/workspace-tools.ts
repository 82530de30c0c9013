import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { toolWork } from './tool-work.ts'

const fewestLandmarks = 5
const mostLandmarks = 100
const usualLandmarks = 40

const Landmarks = Schema.Struct({ maxLandmarks: Schema.optional(Schema.Finite) })

export function workspaceMapTool({ neighbours, options, sessionCwd }: HarnessPluginContext): readonly ToolDefinition[] {
  const { workspaceIndex } = neighbours
  if (!workspaceIndex) return []
  return [
    {
      name: 'workspace_map',
      description: 'Return cached Merkle+SimHash workspace structural landmarks.',
      options: { readOnly: true },
      input: Landmarks,
      execute: Effect.fnUntraced(function* ({ maxLandmarks }: typeof Landmarks.Type, { sessionID }: ToolContext) {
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
        const { workspaceRoot, fileCount, dirCount, mode, elapsedMs, merkleRoot, simhash256 } = index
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
  pages: Schema.optional(Schema.String.annotate({ description: 'For instance "1-5" or "2,4".' })),
  query: Schema.optional(Schema.String),
  dpi: Schema.optional(Schema.Finite),
  maxChars: Schema.optional(Schema.Finite),
})

export function pdfTool({ engine, neighbours, providerAndContext }: HarnessPluginContext): readonly ToolDefinition[] {
  const { pdf } = neighbours
  if (!pdf) return []
  return [
    {
      name: 'read_pdf',
      description:
        'Reads a PDF: its text, what it says of itself, the places of a query, or up to six pages as images (`visual`).',
      options: { readOnly: true },
      input: Pdf,
      execute: Effect.fnUntraced(function* (input: typeof Pdf.Type, context: ToolContext) {
        const path = yield* engine.permission.openPath(context, 'read', input.path)
        const { providerID } = providerAndContext(context.sessionID)
        return yield* toolWork((signal) =>
          pdf.read({ ...input, path }, { cwd: context.location.directory, providerID, signal }),
        )
      }),
    },
  ]
}

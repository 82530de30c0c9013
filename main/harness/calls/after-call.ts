import { Cause, Effect } from 'effect'
import { EngineToolError } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { type CommandChanges, takeChanges } from '../../exec/workspace/command-changes.ts'
import { toPublicToolName } from '../container/tool-names.ts'
import type { HarnessPluginContext } from '../context.ts'
import { tellOutdatedCheck } from '../core/checking-commands.ts'
import { shownLines } from '../core/seen-lines.ts'
import { editTargets, firstNonEmptyString, isShellTool, pathArgument } from '../core/tool-calls.ts'
import { appendToolResultText, notesMetadata, taintMetadata, toolResultText } from '../core/tool-results.ts'
import { recordTrackedFile } from '../core/tracked-files.ts'
import { noteMended } from '../core/turn-receipts.ts'
import type { CallFacts } from './call-facts.ts'
import { type EndedCall, outcomeOf } from './call-outcome.ts'
import { type CallScene, callScene, helping, placeOf } from './call-scene.ts'
import { knowWritten } from './file-guards.ts'
import { leftUnread } from './known-by-transcript.ts'
import { noteChanged, noteCommand, scrubPlantedFiles } from './note-command.ts'
import { noteConsumers, noteEdit } from './note-edit.ts'
import { type Comparison, compareCall } from './repeat-guards.ts'
import { looksIntoTranscripts, shapeCallResult } from './shape-call-result.ts'
import { startSubagent } from './subagent-call.ts'
import { checkLedger } from './tavik-checks.ts'
import { superviseStep } from './trajectory.ts'
import { turnCues } from './turn-cues.ts'

const pdfLimits = { maxPages: 12, maxChars: 6000, timeoutMs: 6000 }

/** Notes what a call has done, for the guards of later ones, and puts below its result what the model should know. */
export const afterCall = Effect.fnUntraced(function* (harness: HarnessPluginContext, event: EndedCall) {
  const facts = harness.calls.take(event.id)
  const scene = callScene(harness, event, facts)
  const ended = { ...event, tool: toPublicToolName(event.tool) }
  if (event.result && !(yield* Effect.promise(() => knowWritten(scene, ended))))
    addMetadata(event, { [leftUnread]: true })
  const changes = isShellTool(ended.tool) ? takeChanges(event.sessionID, textOf(event.input.command) ?? '') : undefined
  // "Undo" names it, also of a command that was stopped: only git takes that back.
  if (changes?.hasMovedGit) addMetadata(event, { hasMovedGit: true })
  for (const release of facts.locks) release()
  yield* startSubagent(harness, event, facts)
  // Nobody can stop a hook. A call that was stopped isn't even looked at.
  yield* Effect.interruptible(Effect.promise(() => finish(scene, event, changes))).pipe(
    Effect.catchCause((cause) => (Cause.hasInterrupts(cause) ? Effect.void : Effect.failCause(cause))),
  )
})

async function finish(scene: CallScene, event: EndedCall, changes: CommandChanges | undefined) {
  const { facts, harness } = scene
  const ended: EndedCall = { ...event, tool: toPublicToolName(event.tool) }
  // Scripts work with whole results, and what they get must stay what the tool has said.
  const outer = event.codemode ? harness.calls.outerOf(event.id) : undefined
  facts.isSealed ||= await looksIntoTranscripts(scene, ended)
  if (outer) outer.isSealed ||= facts.isSealed
  // By the whole result: of two long ones the model may read the same.
  const isRefused = facts.isRefused || event.error?.metadata?.refusedBy !== undefined // a "no" is no failure
  const comparison = isRefused || facts.hasInnerCalls ? undefined : compareCall(scene, ended, outcomeOf(ended))
  if (event.result && !outer) event.result = await shapeCallResult(scene, ended, event.result)
  const given = event.result && toolResultText(event.result)
  const notes = facts.hasInnerCalls
    ? [...new Set(facts.innerNotes)]
    : await notesOn(scene, ended, comparison, changes, given)
  if (outer) outer.innerNotes.push(...notes)
  else if (comparison?.refusal) {
    withhold(event, comparison.refusal)
    addNotes(event, notes.filter(isForPeople))
  } else addNotes(event, notes)
  noteTaint(event, facts.taintSources, harness.calls.outerOf(event.id))
}

/** What was done to files of the person, or kept from them, is for their eyes, too. */
const isForPeople = (note: string) => /^\[(?:Security|Store)\b/.test(note)

/** The model has read the result already, and more than once. */
function withhold(event: EndedCall, refusal: string): void {
  if (event.result) event.result = { ...event.result, content: refusal }
  else event.error = new EngineToolError({ message: refusal, metadata: event.error?.metadata })
}

function addNotes(event: EndedCall, notes: readonly string[]): void {
  const forModel = notes.filter((note) => !isForPeople(note)).join('\n')
  const all = [...notes.filter(isForPeople), forModel].filter(Boolean).join('\n')
  if (!all) return
  if (event.result) {
    const result = appendToolResultText(event.result, all)
    event.result = { ...result, metadata: notesMetadata(forModel, result.metadata) }
  } else if (event.error) {
    const { message, metadata } = event.error
    event.error = new EngineToolError({ message: `${message}\n${all}`, metadata: notesMetadata(forModel, metadata) })
  }
}

/** `given` is what the model or its script reads of the result. */
async function notesOn(
  scene: CallScene,
  event: EndedCall,
  comparison: Comparison | undefined,
  changes: CommandChanges | undefined,
  given = '',
): Promise<readonly string[]> {
  const { state } = scene
  const { input, tool } = event
  const outcome = outcomeOf(event)
  const targets = editTargets(tool, input)
  const [firstTarget] = targets
  // Who was told "No" knows it, and has nothing to mend.
  const isDeclined = event.error?.metadata?.refusedBy === 'user'
  if (firstTarget && outcome === 'failed' && !isDeclined) state.receipts.failedEditPath = firstTarget
  if (!comparison) return [] // the reason of its refusal says all

  const notes: string[] = []
  let hasMutated = false
  if (outcome === 'passed') {
    const isRead = tool === 'read' || tool === 'read_pdf'
    const isText = tool === 'read' && !scene.container && typeof event.result?.content === 'string'
    const shown = isText ? shownLines(given) : undefined
    if (isRead && !scene.isRemote) await recordTrackedFile(state, placeOf(scene, pathArgument(input)), false, shown)
    for (const target of targets) noteMended(state.receipts, target)
    if (scene.isRemote && targets.length > 0) state.editEpoch += 1
    else if (targets.length > 0) {
      for (const target of targets) notes.push(...(await noteEdit(scene, tool, input, target)))
      notes.push(...(await noteConsumers(scene, targets, textOf(event.result?.metadata?.diff) ?? '')))
    }
    hasMutated = targets.length > 0
  }
  if (isShellTool(tool)) {
    if (!scene.isRemote) notes.push(...(await scrubPlantedFiles(scene)))
    const command = firstNonEmptyString(input, 'command')
    hasMutated = changes !== undefined && (await noteChanged(state, changes))
    // One that fails without a result was never run.
    if (outcome !== 'open' && event.result) await noteCommand(scene, event, command, outcome === 'passed')
  }
  if (hasMutated) notes.push(...tellOutdatedCheck(state))
  notes.push(...(await checkLedger(scene, event, outcome)))
  if (event.result) notes.push(...superviseStep(scene, event, hasMutated))
  notes.push(...turnCues(scene, event, outcome, comparison))
  return [...notes, ...(await pdfSummary(scene, event))]
}

/** The transcript keeps only the model's own calls. After a restart they tell what the conversation has read. */
function noteTaint(event: EndedCall, sources: readonly string[], outer: CallFacts | undefined): void {
  if (sources.length === 0) return
  if (outer) outer.taintSources.push(...sources)
  else addMetadata(event, taintMetadata(sources))
}

function addMetadata(event: EndedCall, more: Readonly<Record<string, unknown>>): void {
  if (event.result) event.result = { ...event.result, metadata: { ...event.result.metadata, ...more } }
  else if (event.error) {
    const { message, metadata } = event.error
    event.error = new EngineToolError({ message, metadata: { ...metadata, ...more } })
  }
}

/** Not every model can look at a PDF. */
async function pdfSummary(scene: CallScene, { input, result, tool }: EndedCall): Promise<readonly string[]> {
  const { pdf } = scene.harness.neighbours
  const parts = typeof result?.content === 'object' ? result.content : []
  const isPdf = parts.some((part) => part.type === 'file' && part.mime.toLowerCase() === 'application/pdf')
  if (!pdf || tool !== 'read' || !isPdf || scene.container || scene.isRemote) return []
  const summary = await helping('summarizePdf', () => pdf.summarize(placeOf(scene, pathArgument(input)), pdfLimits))
  return summary ? [summary] : []
}

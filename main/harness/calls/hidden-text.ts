import type { ToolCallEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { makeGiveWay } from '../../base/give-way.ts'
import { redactSecretsInText, secretMark } from '../../inference/kit/redact-egress.ts'
import { hidesSecrets } from '../../inference/tavik/hides-secrets.ts'
import { linesOf, readPlainText } from '../core/seen-lines.ts'
import { isShellTool, pathArgument, writeToolOf } from '../core/tool-calls.ts'
import { findFile } from '../core/tracked-files.ts'
import type { CallScene } from './call-scene.ts'

const refusal =
  "Your text has a mark such as [REDACTED] in the place of a secret that you can't see. It means the file's own text only where `write` or `edit` gives whole lines back as you have read them, in their old places. Change the lines around with `edit`, and leave the mark out."

/**
 * A model on another computer reads marks in the place of secrets. In a line of a file that it gives back as it was shown,
 * the mark means what stands there. Anywhere else it would destroy the secret: then this gives the reason why not.
 */
export async function fillInHidden(scene: CallScene, event: ToolCallEvent): Promise<string | undefined> {
  const { container, isRemote, sessionId, state } = scene
  const { input, tool } = event
  if (!isShellTool(tool) && !writeToolOf(tool, input)) return
  if (!hidesSecrets(sessionId) || !secretMark.test(JSON.stringify(input))) return
  if (container || isRemote) return refusal
  const { absPath } = await findFile(state.cwd, pathArgument(input))
  const own = linesOf((await readPlainText(absPath)) ?? '')
  const meant = tool === 'write' ? meantByWrite : tool === 'edit' ? meantByEdit : undefined
  const filled = await meant?.(own, input)
  if (!filled) return refusal
  event.input = { ...input, ...filled }
}

async function meantByWrite(own: readonly string[], { content }: ToolCallEvent['input']) {
  const lines = await linesMeant(own, linesOf(textOf(content) ?? ''))
  return lines && { content: lines.join('\n') }
}

/** Whole lines take the place of what the model wants to replace. They have to stand in the file only once. */
async function meantByEdit(own: readonly string[], { newString, oldString }: ToolCallEvent['input']) {
  const wanted = linesOf(textOf(oldString) ?? '')
  const old = wanted.join('\n')
  const beginnings = wanted.map((line) => line.split(secretMark, 1)[0]!)
  const linesAt = (index: number) => own.slice(index, index + wanted.length)
  const [place, another] = await placesWhere(
    own,
    (index) =>
      beginnings.every((beginning, n) => own[index + n]?.includes(beginning)) &&
      shownAs(linesAt(index).join('\n')).includes(old),
  )
  if (place === undefined || another !== undefined) return
  const replaced = linesAt(place)
  const shown = shownAs(replaced.join('\n')).replace(old, () => textOf(newString) ?? '')
  const lines = await linesMeant(replaced, linesOf(shown))
  return lines && { oldString: replaced.join('\n'), newString: lines.join('\n') }
}

/** With the file's own text in the place of marks; undefined where nobody can tell what one stands for. */
async function linesMeant(own: readonly string[], given: readonly string[]): Promise<readonly string[] | undefined> {
  const meant = [...given]
  const marked = [...given.keys()].filter((index) => secretMark.test(given[index]!))
  for (const [line, places] of Map.groupBy(marked, (index) => given[index]!)) {
    const alike = await placesWhere(own, (index) => isShownAs(own, index, line))
    const texts = [...new Set(alike.map((index) => own[index]!))]
    // Two passwords look the same. If one is missing or stands elsewhere, it could get the place of the other.
    const areInPlace = () =>
      alike.length === places.length && alike.every((at, n) => isBeside(own, at, given, places[n]!))
    if (texts.length === 0 || (texts.length > 1 && !areInPlace())) return
    for (const [n, index] of places.entries()) meant[index] = texts.length > 1 ? own[alike[n]!]! : texts[0]!
  }
  return meant
}

/** To look for secrets in each line of a long file takes long. */
async function placesWhere(lines: readonly string[], isThere: (index: number) => boolean): Promise<readonly number[]> {
  const giveWay = makeGiveWay()
  const places: number[] = []
  for (const index of lines.keys()) {
    if (isThere(index)) places.push(index)
    await giveWay()
  }
  return places
}

/** Whether the lines above and below are the same. */
const isBeside = (own: readonly string[], at: number, given: readonly string[], index: number) =>
  [-1, 1].every((step) => shownAs(own[at + step] ?? '') === (given[index + step] ?? ''))

function isShownAs(own: readonly string[], index: number, line: string): boolean {
  const text = own[index]!
  const [beginning = ''] = line.split(secretMark)
  if (!text.startsWith(beginning) || shownAs(text) !== line) return false
  // The mark of a private key stands for many lines.
  const next = own[index + 1] ?? ''
  return shownAs(`${text}\n${next}`) === `${line}\n${shownAs(next)}`
}

const shownAs = (text: string) => redactSecretsInText(text).value

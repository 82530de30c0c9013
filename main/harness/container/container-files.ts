/*
 * Reads, writes and edits files inside a container by running short shell scripts there, and turns
 * their exit codes into messages for the agent. Writing and editing both end in `replaceFile`,
 * which sends the whole new content through standard input and then copies it to the host mirror.
 * The three operations share a record of lines that a read has shortened: reading fills it,
 * writing consults it before it touches the file, and both kinds of change bring it up to date
 * only once they have succeeded.
 */
import { isUtf8 } from 'node:buffer'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { type JsonRecord, numberOf, textOf } from '#shared/json/fields.ts'
import { isInside, realPathOf } from '../../exec/workspace/paths.ts'
import type { ContainerBinding } from '../host.ts'
import { firstLostEnd, forgetCutLines, howToSeeEnds, keepCutLines, longestLine, noteCutLines } from './cut-lines.ts'
import { runInContainer } from './docker.ts'
import { insideOf } from './host-mirror.ts'

/** A call of a tool that works in a container. */
export interface ContainerCall {
  readonly sessionID: string
  readonly container: ContainerBinding
  /**
   * Unchecked arguments of the tool; the functions here pass them through `numberOf` and `textOf`
   * or compare them with `true`.
   */
  readonly input: JsonRecord
  /** As the container knows it. */
  readonly path: string
  readonly signal: AbortSignal
}

/**
 * Exit codes of the scripts' own, which tell a missing file and a folder from a failure of `cat`.
 */
const [missing, folder] = [44, 45]
const mostLines = 2000

/**
 * The path comes as an argument and stays in quotes, so spaces or shell characters in it remain
 * part of the name.
 */
const readScript = `[ -e "$1" ] || exit ${missing}
if [ -d "$1" ]; then ls -la "$1"; exit ${folder}; fi
cat "$1"`

export async function readInContainer(call: ContainerCall): Promise<string> {
  const { container, input, path, signal } = call
  const { errors, exitCode, output } = await runInContainer(container, readScript, [path], { signal })
  const text = Buffer.from(output).toString()
  if (exitCode === missing) throw new Error(`File not found in container: ${path}`)
  if (exitCode === folder) return `Directory listing for ${path}:\n${text}`
  if (exitCode !== 0) throw new Error(`Failed to read ${path} in container (exit ${exitCode}): ${errors}`)

  const first = Math.max(1, Math.floor(numberOf(input.offset) ?? 1))
  const limit = Math.min(mostLines, Math.max(1, Math.floor(numberOf(input.limit) ?? mostLines)))
  const lines = text.split(/\r?\n/)
  const shown = lines.slice(first - 1, first - 1 + limit).map((line, index) => {
    const cut = line.length > longestLine ? `${line.slice(0, longestLine)}...` : line
    return `${String(first + index).padStart(5)}\t${cut}`
  })
  const last = first - 1 + shown.length
  const more = last < lines.length ? `\n\n(Showing lines ${first}-${last} of ${lines.length} in ${path})` : ''
  // Gets the full lines of the whole file, not the shortened ones that are shown.
  noteCutLines(call, lines)
  return `<file path="${path}">\n${shown.join('\n')}${more}\n</file>${howToSeeEnds(call, first, last)}`
}

export async function writeInContainer(call: ContainerCall): Promise<string> {
  const { container, input, path } = call
  const content = textOf(input.content) ?? ''
  // Comes before the script runs, so a refused text leaves the file as it was.
  const lost = firstLostEnd(call, content)
  if (lost !== undefined) {
    throw new Error(
      `Your text lacks the end of line ${lost} of ${path}, which \`read\` has cut. Put it back, or use \`edit\`.`,
    )
  }
  const { errors, exitCode } = await replaceFile(call, content)
  if (exitCode !== 0) throw new Error(`Failed to write ${path} in container (exit ${exitCode}): ${errors}`)
  forgetCutLines(call)
  return `Wrote ${Buffer.byteLength(content)} bytes to ${path} inside container ${container.containerName}.`
}

export async function editInContainer(call: ContainerCall): Promise<string> {
  const { container, input, path, signal } = call
  // Either spelling of the names is accepted. What is no text becomes "", which for the old text
  // means that a file is to be created.
  const [before, after] = [input.oldString ?? input.old_string, input.newString ?? input.new_string].map(
    (text) => textOf(text) ?? '',
  )
  const script = `[ -f "$1" ] || exit ${missing}\ncat "$1"`
  const { errors, exitCode, output } = await runInContainer(container, script, [path], { signal })
  // Only an empty old text may create a file; otherwise the agent believes in content that isn't
  // there.
  if (exitCode === missing) {
    if (before) throw new Error(`File does not exist in container: ${path}`)
    const made = await replaceFile(call, after!)
    if (made.exitCode !== 0) throw new Error(`Failed creating ${path}: ${made.errors}`)
    return `Created ${path} (${Buffer.byteLength(after!)} bytes).`
  }
  if (exitCode !== 0) throw new Error(`Failed reading ${path}: ${errors}`)
  if (!before) throw new Error('oldString must be non-empty when editing an existing file.')
  // Bytes that are no text would come back as other ones.
  if (!isUtf8(output)) throw new Error(`${path} is no UTF-8 text. Change it with \`shell\`.`)

  // Splitting gives one part more than there are matches: "a-b-a" split at "a" has three parts, so
  // two matches. Joining puts the new text in literally, whereas `replace` would interpret a "$&"
  // in it. Matches don't overlap, so "aa" is found once in "aaa".
  const parts = Buffer.from(output).toString().split(before)
  const count = parts.length - 1
  const isWhole = input.replaceAll === true || input.replace_all === true
  if (count === 0) {
    throw new Error(`oldString not found in ${path}. Read ${path} first to verify exact text and whitespace.`)
  }
  // Without the flag an ambiguous match changes nothing, since it is unclear which place was
  // meant.
  if (count > 1 && !isWhole) {
    const advice = 'Provide more surrounding context or set replaceAll: true.'
    throw new Error(`oldString matched ${count} times in ${path}. ${advice}`)
  }
  const text = parts.join(after)
  const written = await replaceFile(call, text)
  if (written.exitCode !== 0) throw new Error(`Failed writing ${path}: ${written.errors}`)
  keepCutLines(call, text)
  return `Applied ${count} edit(s) to ${path} (${Buffer.byteLength(text)} bytes).`
}

/**
 * Creates the parent folders, then overwrites the file. A failing script is reported by its exit
 * code rather than thrown here, so each caller must check it and can word its own error.
 */
async function replaceFile({ container, path, signal }: ContainerCall, content: string) {
  const script = 'mkdir -p "$(dirname "$1")" && cat > "$1"'
  const end = await runInContainer(container, script, [path], { input: content, signal })
  // The container's file is the one that counts, so a mirror that can't be written doesn't make
  // the call fail.
  if (end.exitCode === 0) await mirrorWrite(container, path, content).catch(() => {}) // only a copy
  return end
}

/** What surrounds the agent looks at the mirror. No link in it leads anywhere else. */
async function mirrorWrite(container: ContainerBinding, containerPath: string, content: string): Promise<void> {
  const inside = insideOf(container, containerPath)
  if (!inside || !container.hostMirrorDir) return
  const file = path.join(container.hostMirrorDir, inside)
  // Both paths are resolved, as the mirror folder may itself lie behind a link. This has to
  // precede `mkdir`, which would otherwise already create folders at the link's target.
  if (!isInside(await realPathOf(container.hostMirrorDir), await realPathOf(file))) return
  await mkdir(path.dirname(file), { recursive: true })
  await writeFile(file, content)
}

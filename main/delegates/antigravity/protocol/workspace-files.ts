import { hash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { decode } from '#platform/engine/tools/text-encoding.ts'
import { readText, replaceFile } from '#platform/engine/tools/text-file.ts'
import { numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { isInside, realPathOf } from '../../../exec/workspace/paths.ts'
import { buildUnifiedDiff } from '../../unified-diff.ts'

const mostBytes = 256 * 1024

/** The files that the agent reads and writes through us, rather than by itself. */
export class WorkspaceFiles {
  readonly #cwd: string
  /** Changes that the agent hasn't shown yet, by absolute path. */
  readonly #diffs = new Map<string, string>()
  /** Of what the agent has last read or written in each file. */
  readonly #seen = new Map<string, string>()
  /** The folders that it may touch, and whether it may only look. Those of the turn that runs. */
  limits: { readonly folders: readonly string[]; readonly readOnly: boolean }

  constructor(cwd: string) {
    this.#cwd = cwd
    this.limits = { folders: [cwd], readOnly: false }
  }

  readonly handlers = {
    'fs/read_text_file': (params: unknown) => this.#read(params),
    'fs/write_text_file': (params: unknown) => this.#write(params),
  }

  /** What the agent has last changed in a file, once. */
  takeDiff(file: string): string {
    const absolute = path.resolve(this.#cwd, file)
    const diff = this.#diffs.get(absolute) ?? ''
    this.#diffs.delete(absolute)
    return diff
  }

  async #read(params: unknown) {
    const { file, name, request } = await this.#find('fs/read_text_file', params)
    const { size } = await stat(file)
    if (size > mostBytes) throw new Error(`File exceeds 256 KiB ACP read ceiling (${size} bytes): ${name}`)
    const bytes = await readFile(file)
    this.#seen.set(file, hash('sha256', bytes))
    const text = decode(bytes)
    if (text.includes('\0')) throw new Error(`Binary file cannot be read via fs/read_text_file: ${name}`)
    const [line, limit] = [numberOf(request.line), numberOf(request.limit)]
    if (line === undefined && limit === undefined) return { content: text }
    const start = Math.max(0, Math.floor(line ?? 1) - 1)
    const end = limit === undefined || limit < 0 ? undefined : start + Math.floor(limit)
    return { content: text.split('\n').slice(start, end).join('\n') }
  }

  async #write(params: unknown) {
    const { absolute, file, name, request } = await this.#find('fs/write_text_file', params)
    if (this.limits.readOnly) throw new Error('This task may only read files.')
    const content = textOf(request.content) ?? ''
    const about = await stat(file).catch(() => undefined)
    const seen = this.#seen.get(file)
    const isShort = !about || about.size <= mostBytes
    const bytes = about && (isShort || seen) ? await readFile(file) : undefined
    // A person may have saved it meanwhile. Said once for each change: the agent may look again by itself.
    if (seen && bytes && seen !== hash('sha256', bytes)) {
      this.#seen.set(file, hash('sha256', bytes))
      throw new Error(`${name} has changed since you read it. Read it again, and keep what is new.`)
    }
    // The agent has read this sign in the place of bytes that are no letters.
    if (about && content.includes('\uFFFD')) readText(file)
    replaceFile(file, content)
    this.#seen.set(file, hash('sha256', readFileSync(file)))
    const before = bytes ? decode(bytes) : null
    if (isShort) this.#diffs.set(absolute, buildUnifiedDiff(path.relative(this.#cwd, absolute), before, content))
    return {}
  }

  async #find(method: string, params: unknown) {
    const request = recordOf(params) ?? {}
    const name = trimmedTextOf(request.path)
    if (!name) throw new Error(`${method} requires path`)
    const absolute = path.resolve(this.#cwd, name)
    const [file, ...folders] = await Promise.all([absolute, ...this.limits.folders].map(realPathOf))
    if (!file || !folders.some((folder) => isInside(folder, file))) {
      throw new Error(`Path outside allowed workspace roots: ${name}`)
    }
    return { absolute, file, name, request }
  }
}

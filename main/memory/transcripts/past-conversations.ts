import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { globMatcher } from '#platform/engine/tools/glob-matcher.ts'
import type { LocalConversation } from '#shared/ipc/calls/conversations.ts'
import type { ConversationSearch, ConversationSearchResult } from './conversation-search.ts'
import { openMirrorText } from './open-mirror-text.ts'
import { withSearchIndex } from './with-search-index.ts'

/**
 * What agents and people look up in earlier conversations. All of it takes long when there are many: call it in a thread.
 * Sealed texts are opened in memory only.
 */

export const findConversations = (searchDb: string, search: ConversationSearch): ConversationSearchResult =>
  withSearchIndex(searchDb, (index) => index.search(search))

export const findLocalConversations = (query: string, accountId?: string): LocalConversation[] =>
  withSearchIndex(undefined, (index) => index.findLocalConversations(query, accountId))

export interface MirrorWindow {
  /** The first line, counted from 1. */
  readonly offset: number
  readonly limit: number
}

export interface MirrorLines {
  readonly lines: readonly string[]
  /** Where to go on; absent at the end. */
  readonly next?: number
  readonly total: number
}

/** In characters. One line holds a whole message. */
const longestLine = 20_000
const longestText = 200_000

export function readMirrorLines(
  file: string,
  key: Uint8Array | undefined,
  { offset, limit }: MirrorWindow,
): MirrorLines {
  const all = readText(file, key).split('\n')
  if (all.at(-1) === '') all.pop()
  const lines: string[] = []
  let length = 0
  for (const line of all.slice(offset - 1, offset - 1 + limit)) {
    const shown = line.length > longestLine ? `${line.slice(0, longestLine)}...`.toWellFormed() : line
    if (lines.length > 0 && length + shown.length > longestText) break
    length += shown.length
    lines.push(shown)
  }
  const next = offset + lines.length
  return { lines, total: all.length, ...(lines.length > 0 && next <= all.length && { next }) }
}

export interface MirrorSearch {
  /** A mirror, or a folder of them. */
  readonly place: string
  /** In the words of ripgrep, whose program this is. */
  readonly pattern: string
  readonly ripgrep: string
  /** A glob that the files must fit. */
  readonly include?: string
  /** Names of files that aren't searched. */
  readonly except?: ReadonlySet<string>
  readonly key?: Uint8Array
  readonly limit: number
}

export interface MirrorMatch {
  readonly file: string
  readonly line: number
  readonly text: string
}

/** In characters. So much is searched at once; starting the program for each of many small files would take longer. */
const batchLength = 2 ** 25
const longestMatch = 500
const searchLimitMs = 60_000

/** In the order of the files. */
export function searchMirrors(search: MirrorSearch): readonly MirrorMatch[] {
  const matches: MirrorMatch[] = []
  let batch: SearchedText[] = []
  let length = 0
  const searchBatch = () => {
    matches.push(...searchTexts(batch, { ...search, limit: search.limit - matches.length }))
    batch = []
    length = 0
  }
  for (const file of mirrorsIn(search)) {
    if (matches.length >= search.limit) return matches
    const text = readText(file, search.key)
    batch.push({ file, text: text.endsWith('\n') ? text : `${text}\n` })
    length += text.length
    if (length > batchLength) searchBatch()
  }
  if (batch.length > 0) searchBatch()
  return matches
}

function mirrorsIn({ place, include, except }: MirrorSearch): readonly string[] {
  if (!statSync(place).isDirectory()) return [place]
  const fits = include ? globMatcher(include) : () => true
  const names = readdirSync(place, { recursive: true, encoding: 'utf8' })
  const mirrors = names.filter((name) => name.endsWith('.jsonl') && fits(name) && !except?.has(path.basename(name)))
  return mirrors.toSorted().map((name) => path.join(place, name))
}

interface SearchedText {
  readonly file: string
  readonly text: string
}

function searchTexts(texts: readonly SearchedText[], { ripgrep, pattern, limit }: MirrorSearch): MirrorMatch[] {
  const how = ['--no-config', '--line-number', '--color=never', '--engine=auto', `--max-count=${limit}`]
  const short = [`--max-columns=${longestMatch}`, '--max-columns-preview']
  const { status, stdout, stderr, error } = spawnSync(ripgrep, [...how, ...short, '--regexp', pattern, '-'], {
    input: texts.map(({ text }) => text).join(''),
    encoding: 'utf8',
    maxBuffer: 2 ** 26,
    timeout: searchLimitMs,
  })
  // It doesn't read on when it has found enough. Windows calls that the end of a file.
  if (error && !('code' in error && ['EPIPE', 'EOF'].includes(String(error.code)))) throw error
  if (status !== 0 && status !== 1) throw new Error(stderr.trim() || 'The search took too long.')

  const found = stdout.split('\n').filter(Boolean)
  const matches: MirrorMatch[] = []
  let before = 0
  for (const { file, text } of texts) {
    const count = text.split('\n').length - 1
    while (found.length > 0) {
      const [, number = '', match = ''] = /^(\d+):(.*)$/s.exec(found[0]!) ?? []
      const line = Number(number) - before
      if (line > count) break
      matches.push({ file, line, text: match })
      found.shift()
    }
    before += count
  }
  return matches
}

/** Other files are taken as they are. */
const readText = (file: string, key: Uint8Array | undefined) => openMirrorText(file, key) ?? readFileSync(file, 'utf8')

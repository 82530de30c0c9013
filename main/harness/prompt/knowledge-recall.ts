/*
 * Picks short quotes from a project's notes that share words with a question and joins them into
 * one prompt section. The question is reduced to search terms, the candidate documents are
 * gathered in a fixed order, and each document offers at most its best passage. Hits are then
 * ranked by score and taken per kind, handoffs before library documents, until the room is used
 * up. Without usable terms or hits the result is an empty string, so a caller can leave the
 * section out.
 */
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { slashed } from '#platform/engine/index.ts'
import { readFoundFile } from '../../exec/workspace/found-file.ts'
import { summaryHeadings } from '../core/checkpoint.ts'

const mostSources = 64
const deepestFolder = 4
const largestDocument = 128 * 1024
const [usualRoom, smallestRoom, smallestSnippet] = [2400, 320, 40]
const mostOfAKind = 2
const mostTerms = 64
const [windowLines, windowStep] = [8, 4]
const [longestTitle, longestSnippet] = [80, 340]

/** Words of code, and of any sentence, that say nothing about what is asked. */
const stopWords: ReadonlySet<string> = new Set(
  `return import from class async await const export struct string float false true self this while break continue raise
  except finally yield assert print super value error result index count length default other function interface public
  private static typedef kwargs args dict list tuple bool readonly number boolean undefined null void type
  the and for with that what why how who does can could should would will you your are was not but all any has have its
  into out now then there here when where which please`.split(/\s+/),
)

export interface KnowledgeSource {
  /** `handoff`: an earlier session has left it for the next. */
  readonly kind: 'handoff' | 'library'
  readonly absPath: string
  /** From the folder. */
  readonly relPath: string
  /** The project that has brought it along; undefined for what `VX_HANDOFF_PATHS` names. */
  readonly inside: string | undefined
}

interface RecallHit extends KnowledgeSource {
  readonly title: string
  readonly threadId: string
  readonly startLine: number
  readonly endLine: number
  readonly snippet: string
  readonly score: number
}

type Environment = Readonly<Record<string, string | undefined>>

/** What the project's own documents say about a question, in short quotes; "" when that is nothing. */
export async function recallProjectKnowledge(
  folder: string,
  query: string,
  environment: Environment = process.env,
  room = usualRoom,
): Promise<string> {
  const terms = termsOf(query)
  // Terms can be empty for a real question: "return the value" consists of stop words alone.
  // Leaving here also saves walking the folders.
  if (!folder || room < smallestRoom || terms.length === 0) return ''
  const hits: RecallHit[] = []
  for (const source of await discoverKnowledgeSources(folder, environment)) {
    const hit = bestPassage(source, await readDocument(source), terms)
    if (hit) hits.push(hit)
  }
  // The sort is stable, so documents with equal scores keep the order in which they were
  // discovered.
  const best = hits.sort((a, b) => b.score - a.score)
  const ofKind = (kind: KnowledgeSource['kind']) => best.filter((hit) => hit.kind === kind).slice(0, mostOfAKind)
  let section = opening
  for (const hit of [...ofKind('handoff'), ...ofKind('library')]) {
    const line = `\n${citation(hit)}`
    // A larger `room` than the usual 2400 has no effect. The citation is paid for before the
    // snippet, and when fewer than 40 characters would remain for the quote, the loop ends instead
    // of leaving a bare citation.
    const left = Math.min(room, usualRoom) - section.length - line.length - 4
    if (left < smallestSnippet) break
    // The slice can split a surrogate pair; toWellFormed replaces the lone half, so the section
    // stays valid Unicode.
    section += line + hit.snippet.slice(0, left).toWellFormed()
  }
  return section === opening ? '' : section
}

const opening = `${summaryHeadings.knowledge} (Query-Scoped Recall)
(Bounded on-demand recall from \`.library/\` & handoffs; use \`read\` for full documents.)`

function citation({ endLine, kind, relPath, startLine, threadId, title }: RecallHit): string {
  const about = [kind, threadId && `thread_id=${threadId}`, title].filter(Boolean).join(' | ')
  return `- [${about}] ${relPath}:${startLine}-${endLine}: `
}

/**
 * Dots, hyphens and underscores stay inside a term, so `found-file.ts` is searched as one word.
 * Duplicates go before the limit of 64 is applied.
 */
const termsOf = (query: string): readonly string[] =>
  [...new Set(query.toLowerCase().split(/[^\w.-]+/))]
    .filter((term) => term.length >= 3 && !stopWords.has(term))
    .slice(0, mostTerms)

const readDocument = async ({ absPath, inside }: KnowledgeSource) =>
  (await readFoundFile(absPath, { inside, most: largestDocument }))?.toString() ?? ''

/** A word of the title or the name counts for every passage, so that the first one stands for the document. */
function bestPassage(source: KnowledgeSource, text: string, terms: readonly string[]): RecallHit | undefined {
  if (!text) return
  const lines = text.split(/\r?\n/)
  const heading = lines.find((line) => /^#+\s/.test(line))?.replace(/^#+\s+/, '')
  // A heading with no text after its marks falls back to the file name.
  const title = (heading || path.basename(source.absPath)).trim().slice(0, longestTitle)
  const named = `${title}\n${source.relPath}`.toLowerCase()
  const general = terms.filter((term) => named.includes(term)).length

  let [score, start] = [0, 0]
  // Windows of 8 lines advance by 4, so any run of up to five lines lies whole in at least one of
  // them.
  for (let first = 0; first < lines.length; first += windowStep) {
    const passage = lines
      .slice(first, first + windowLines)
      .join('\n')
      .toLowerCase()
    // Terms are counted once each, however often they occur. Two terms in the passage and one of
    // them also in the title give 1 + 2 * 2 = 5.
    const found = general + 2 * terms.filter((term) => passage.includes(term)).length
    // Only a higher score replaces the earlier window. When just the title or path matches, the
    // opening lines are therefore quoted.
    if (found > score) [score, start] = [found, first]
  }
  if (score === 0) return
  const passage = lines.slice(start, start + windowLines)
  return {
    ...source,
    title,
    score,
    startLine: start + 1,
    endLine: start + passage.length,
    threadId: /thread_id["']?\s*[:=]\s*["']?([\w.-]+)/i.exec(text)?.[1] ?? '',
    snippet: passage.join(' ').replace(/\s+/g, ' ').trim().slice(0, longestSnippet),
  }
}

/** Documents that a project keeps for agents, and those that `VX_HANDOFF_PATHS` names. */
export async function discoverKnowledgeSources(
  folder: string,
  environment: Environment = process.env,
): Promise<readonly KnowledgeSource[]> {
  // Keyed by absolute path: whichever walk meets a file first settles its kind, and later finds
  // are ignored.
  const found = new Map<string, KnowledgeSource>()
  const add = (kind: KnowledgeSource['kind'], absPath: string, inside?: string) => {
    if (found.size >= mostSources || found.has(absPath)) return
    found.set(absPath, { kind, absPath, inside, relPath: slashed(path.relative(folder, absPath)) })
  }
  const walk = async (kind: KnowledgeSource['kind'], at: string, inside?: string, depth = 0): Promise<void> => {
    if (depth > deepestFolder || found.size >= mostSources) return
    const entries = await readdir(at, { withFileTypes: true }).catch(() => [])
    // Sorting makes the choice repeatable when the limit of 64 sources cuts the list.
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const place = path.join(at, entry.name)
      if (entry.isFile() && /\.(md|txt|json)$/i.test(entry.name)) add(kind, place, inside)
      // Links count neither as files nor as directories here, so they are not followed below the
      // starting folder. Hidden folders are skipped too, though a walk may start in one.
      if (!entry.isDirectory() || entry.name.startsWith('.')) continue
      await walk(entry.name === 'handoffs' ? 'handoff' : kind, place, inside, depth + 1)
    }
  }
  // The handoff folders come before `.library` as a whole, so they get the first places under the
  // limit.
  await walk('handoff', path.join(folder, '.vantrel', 'handoffs'), folder)
  await walk('handoff', path.join(folder, '.library', 'handoffs'), folder)
  await walk('library', path.join(folder, '.library'), folder)
  for (const named of environment.VX_HANDOFF_PATHS?.split(path.delimiter) ?? []) {
    if (!named.trim()) continue
    const place = path.resolve(folder, named.trim())
    const stats = await stat(place).catch(() => undefined)
    // Called without `inside`, since a path named in the environment may lie outside the project.
    if (stats?.isDirectory()) await walk('handoff', place)
    else if (stats?.isFile()) add('handoff', place)
  }
  return [...found.values()]
}

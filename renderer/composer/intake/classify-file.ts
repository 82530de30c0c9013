/*
 * Sorts a file into a category and a MIME type by its name and the type it reports, without
 * reading its bytes. The ending is looked up in `kinds` first; the told type decides just where
 * that finds nothing, first against `documents`, then by the pattern for text types. What neither
 * settles is `binary`, so the caller gets an answer for every file.
 */
import type { FileAttachmentCategory } from '#shared/contracts/composer-payload.ts'

export interface FileClass {
  /** Of a `binary` file nothing can be read. */
  readonly category: FileAttachmentCategory
  readonly mimeType: string
}

/** What a file is that is no image. Its ending says more than the type that the system tells, if it tells any. */
export function classifyAttachmentFile({ name, type }: Pick<File, 'name' | 'type'>): FileClass {
  // Some files are known by their whole name, such as a Dockerfile.
  const ending = /^(?:.+\.)?([^.]+)$/.exec(name.trim())?.[1]?.toLowerCase() ?? ''
  // Parameters go, so `text/plain; charset=utf-8` becomes `text/plain`. The type put in for an
  // empty one fits no document and no text pattern, which makes such a file `binary` unless its
  // ending is known.
  const told = type.split(';', 1)[0]!.trim().toLowerCase() || 'application/octet-stream'
  // `archive.tar.gz` is looked up as `gz`. A name such as `.env` has nothing before its dot and
  // gives an empty ending, which no row lists; `prod.env` is found.
  const known = kinds.find(([, endings]) => endings.includes(ending))
  if (known) return { category: known[0], mimeType: known[2] ?? told }
  // A file `data` that is told to be tab-separated becomes `text/csv` here and so counts as `csv`;
  // `data.tsv` was found by its ending and keeps the type of its row.
  const mimeType = usualTypes[told] ?? told
  // This looks through the documents, not all kinds: `application/json` without a known ending
  // gives `text`, not `code`.
  const document = documents.find(([, , type]) => type === mimeType)
  return { category: document?.[0] ?? (textTypes.test(mimeType) ? 'text' : 'binary'), mimeType }
}

/** Names that systems also have for these. */
const usualTypes: Readonly<Record<string, string>> = {
  'text/rtf': 'application/rtf',
  'text/tab-separated-values': 'text/csv',
}

const textTypes = /^text\/|^application\/(?:json|xml)$|\+(?:json|xml)$/

/**
 * Where a row has no type, the told one stays: `a.rst` is `text` even if its type is
 * `application/octet-stream`.
 */
type Kind = readonly [category: FileAttachmentCategory, endings: readonly string[], mimeType?: string]

const documents: readonly Kind[] = [
  ['pdf', ['pdf'], 'application/pdf'],
  ['docx', ['docx'], 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['xlsx', ['xlsx'], 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ['pptx', ['pptx'], 'application/vnd.openxmlformats-officedocument.presentationml.presentation'],
  ['odt', ['odt'], 'application/vnd.oasis.opendocument.text'],
  ['ods', ['ods'], 'application/vnd.oasis.opendocument.spreadsheet'],
  ['odp', ['odp'], 'application/vnd.oasis.opendocument.presentation'],
  ['csv', ['csv'], 'text/csv'],
  ['csv', ['tsv'], 'text/tab-separated-values'],
  ['epub', ['epub'], 'application/epub+zip'],
  ['ipynb', ['ipynb'], 'application/x-ipynb+json'],
  ['rtf', ['rtf'], 'application/rtf'],
]

/**
 * Endings must be in lower case here, because the name is lowered before the search.
 */
const kinds: readonly Kind[] = [
  ...documents,
  ['text', ['txt', 'log'], 'text/plain'],
  ['text', ['md', 'markdown'], 'text/markdown'],
  ['text', ['rst', 'org', 'diff', 'patch', 'tex']],
  ['code', ['ts', 'tsx'], 'text/typescript'],
  ['code', ['js', 'jsx', 'mjs', 'cjs'], 'text/javascript'],
  ['code', ['html', 'htm'], 'text/html'],
  ['code', ['css'], 'text/css'],
  ['code', ['py'], 'text/x-python'],
  ['code', ['rs'], 'text/x-rust'],
  ['code', ['go'], 'text/x-go'],
  ['code', ['sh'], 'text/x-shellscript'],
  ['code', ['sql'], 'application/sql'],
  ['code', ['json'], 'application/json'],
  ['code', ['jsonl', 'ndjson'], 'application/x-ndjson'],
  ['code', ['yaml', 'yml'], 'application/yaml'],
  ['code', ['toml'], 'application/toml'],
  ['code', ['xml'], 'application/xml'],
  ['code', ['mts', 'cts', 'vue', 'svelte', 'scss', 'less', 'graphql', 'gql', 'vesk']],
  ['code', ['java', 'kt', 'kts', 'swift', 'c', 'h', 'cc', 'cpp', 'cxx', 'hpp', 'cs', 'scala', 'zig']],
  ['code', ['rb', 'php', 'lua', 'r', 'bash', 'zsh', 'fish', 'ps1']],
  ['code', ['ini', 'conf', 'env', 'dockerfile', 'makefile']],
]

import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'

export type FileKind = 'image' | 'video' | 'code' | 'doc' | 'file'

/** A file that belongs to a conversation. */
export interface ChatInfoOutputItem {
  readonly id: string
  readonly name: string
  readonly path: string
  readonly kind: FileKind
  /** Changed in the working folder, or named in the transcript. */
  readonly source: 'diff' | 'message'
  readonly additions?: number
  readonly deletions?: number
  readonly patch?: string | null
  /** It came with a prompt, and need not be a file. */
  readonly image?: ImageAttachment
}

const extensions: Readonly<Record<Exclude<FileKind, 'file'>, string>> = {
  image: 'png jpg jpeg webp gif svg ico bmp avif',
  video: 'mp4 webm mov m4v mkv',
  code: 'ts tsx js jsx mjs cjs vesk rs py go java kt swift c cc cpp h hpp css scss html json yaml yml toml sql sh',
  doc: 'md mdx txt pdf doc docx xls xlsx ppt pptx csv rtf',
}

const kinds = new Map(
  Object.entries(extensions).flatMap(([kind, names]) => names.split(' ').map((name) => [name, kind as FileKind])),
)

export const fileKindForPath = (path: string): FileKind =>
  kinds.get(/\.([^./\\]+)$/.exec(path.trim().toLowerCase())?.[1] ?? '') ?? 'file'

/** Equal for names that read the same: an "Ü" may be one character or two, and some systems tell no "A" from an "a". */
export const nameKey = (name: string): string => name.normalize().toLowerCase()

/** The first of those that share a name. */
export function uniqueByName<Item extends { readonly name: string }>(items: readonly Item[]): Item[] {
  const first = new Map<string, Item>()
  for (const item of items) {
    const key = nameKey(item.name)
    if (!first.has(key)) first.set(key, item)
  }
  return [...first.values()]
}

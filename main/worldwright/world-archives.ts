/*
 * Moves a world's archive between the page, which holds it as base64, and a file that the person
 * picks in a dialog. Both ways have the same size limits and start in the worlds folder, which is
 * made first if needed. A closed dialog is reported as `cancelled`, apart from errors.
 */
import { mkdir, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import type { ShellWindow } from '#platform/shell/types.ts'
import { writeFileAtomic } from '../base/files/atomic-file.ts'
import { desktopShell } from '../base/shell.ts'

const MAX_ARCHIVE_BYTES = 64 * 1024 * 1024
const filters = [{ name: 'Vantrel World Archive', extensions: ['zip'] }]

export type ArchiveExport =
  { ok: true; method: 'native'; filePath: string } | { ok: false; method: 'native'; error?: string; cancelled?: true }

export type ArchiveImport =
  { ok: true; filename: string; bytesBase64: string } | { ok: false; error?: string; cancelled?: true }

/** Asks where to keep a world's archive, and writes it there. */
export async function exportWorldZip(
  parent: ShellWindow | null,
  folder: string,
  filename: string,
  bytesBase64: string,
): Promise<ArchiveExport> {
  // Decoding doesn't throw on text that isn't base64 but skips what it can't read. If nothing is
  // left, the size check refuses it.
  const bytes = Buffer.from(bytesBase64, 'base64')
  if (!isArchiveSize(bytes.length)) return { ok: false, method: 'native', error: 'Invalid world archive size.' }
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const filePath = await desktopShell.dialogs.save(parent, {
    title: 'Export World Archive',
    defaultPath: path.join(folder, archiveName(filename)),
    filters,
  })
  if (!filePath) return { ok: false, method: 'native', cancelled: true }
  await writeFileAtomic(filePath, bytes)
  return { ok: true, method: 'native', filePath }
}

/** Asks for an archive, and reads it. */
export async function importWorldZip(parent: ShellWindow | null, folder: string): Promise<ArchiveImport> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const [file] = await desktopShell.dialogs.open(parent, {
    title: 'Import World Archive',
    defaultPath: folder,
    filters,
  })
  if (!file) return { ok: false, cancelled: true }
  // The size is asked for first, so that a file over the limit is never read into memory.
  const { size } = await stat(file)
  if (!isArchiveSize(size)) return { ok: false, error: 'World archive exceeds size limit or is empty.' }
  return { ok: true, filename: path.basename(file), bytesBase64: await readFile(file, 'base64') }
}

/**
 * Exactly 64 MiB, 67108864 bytes, still passes; an empty archive doesn't.
 */
const isArchiveSize = (bytes: number) => bytes > 0 && bytes <= MAX_ARCHIVE_BYTES

/** A name that every file system takes: "My World.zip" becomes "My-World.gxworld.zip". */
export function archiveName(filename: string): string {
  // The folders go first, so "../../x" leaves "x". Each run of other characters becomes one
  // hyphen, and hyphens at the ends are dropped: "***" turns into "-" and then into nothing.
  const plain = path
    .basename(filename.trim())
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/^-+|-+$/g, '')
  // A full ending is kept as it is. Otherwise a plain ".zip" is removed before the ending is
  // added, and an empty rest becomes "world".
  return plain.endsWith('.gxworld.zip') ? plain : `${plain.replace(/\.zip$/i, '') || 'world'}.gxworld.zip`
}

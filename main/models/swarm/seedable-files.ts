import type { Dirent } from 'node:fs'
import { open, readdir, realpath, stat } from 'node:fs/promises'
import path from 'node:path'

const MOST_FILES = 96
const MOST_DEPTH = 8
const MODEL_FILE = /\.(gguf|safetensors|bin|onnx)$/i

export interface ModelFolderContents {
  readonly rootDir: string
  /** Files that are known to be whole. */
  readonly verified: readonly string[]
}

/** Files that can be shared: those that were checked, and others in the models folder that look whole. */
export async function listSeedableModelFiles({ rootDir, verified }: ModelFolderContents): Promise<string[]> {
  const files = [...verified]
  const seen = new Set(await Promise.all(files.map(realPathOf)))
  const walk = async (folder: string, depth: number): Promise<void> => {
    const real = await realPathOf(folder)
    if (depth > MOST_DEPTH || seen.has(real)) return
    seen.add(real)
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => [])
    const names = new Set(entries.map(({ name }) => name))
    for (const { name } of entries.sort((a, b) => a.name.localeCompare(b.name))) {
      if (files.length >= MOST_FILES) return
      if (name.startsWith('.')) continue
      const place = path.join(folder, name)
      const found = await stat(place).catch(() => null)
      if (found?.isDirectory()) await walk(place, depth + 1)
      const isWhole = found?.isFile() && found.size > 0 && !names.has(`${name}.part`)
      if (!isWhole || !MODEL_FILE.test(name) || /[\r\n]/.test(name)) continue
      const target = await realPathOf(place)
      // A link may lead to anything that the person has.
      if (seen.has(target) || !(await isModelFileBelow(rootDir, place))) continue
      seen.add(target)
      files.push(place)
    }
  }
  await walk(rootDir, 0)
  return files
}

/** Whether a file really lies below a folder and begins as models do. Nothing else of the person's may be published. */
export async function isModelFileBelow(rootDir: string, file: string): Promise<boolean> {
  const [root, target] = await Promise.all([rootDir, file].map(realPathOf))
  if (!target!.startsWith(root! + path.sep) || !MODEL_FILE.test(target!)) return false
  const handle = await open(target!).catch(() => null)
  if (!handle) return false
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(9), 0, 9, 0).finally(() => handle.close())
  if (bytesRead < 9) return false
  if (/\.gguf$/i.test(target!)) return buffer.toString('latin1', 0, 4) === 'GGUF'
  // The other formats have no mark of their own, but this one begins with the length of a JSON text.
  return !/\.safetensors$/i.test(target!) || buffer[8] === '{'.charCodeAt(0)
}

const realPathOf = (file: string) => realpath(file).catch(() => file)

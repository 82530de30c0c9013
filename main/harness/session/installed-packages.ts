import { copyFile, cp, mkdir, readdir, readlink, symlink } from 'node:fs/promises'
import path from 'node:path'
import { runQuarantineGit } from '../../tavik/core/quarantine.ts'

const listIgnored = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z', '--']

/**
 * Git ignores installed packages, so a copy of a checkout has none, and no test would run there. It gets links to those of
 * the original. What is installed in the copy later changes the copy alone.
 */
export async function linkInstalledPackages(checkout: string, copy: string): Promise<void> {
  const { stdout } = await runQuarantineGit(checkout, [...listIgnored, ':(glob)**/node_modules'])
  const folders = stdout.split('\0').filter((name) => path.basename(name) === 'node_modules')
  await Promise.all(folders.map((folder) => linkEntries(path.join(checkout, folder), path.join(copy, folder))))
}

/** The folder itself is a real one: git's rules for `node_modules/` don't hold for a link, and npm would write through it. */
async function linkEntries(from: string, to: string): Promise<void> {
  await mkdir(to, { recursive: true })
  const entries = await readdir(from, { withFileTypes: true })
  await Promise.all(
    entries.map(async (entry) => {
      const [source, target] = [path.join(from, entry.name), path.join(to, entry.name)]
      // Those between packages of the project lead to the copy's own.
      if (entry.isSymbolicLink()) return symlink(await readlink(source), target)
      if (entry.isFile()) return copyFile(source, target)
      if (!entry.isDirectory()) return
      if (writtenByTests.includes(entry.name)) return cp(source, target, { recursive: true })
      return isNoPackage(entry.name) ? linkEntries(source, target) : symlink(source, target, 'junction')
    }),
  )
}

const writtenByTests = ['.prisma']

/** It holds several, as `@types` does, or what the package manager writes, as `.bin`. */
const isNoPackage = (name: string) => /^[@.]/.test(name)

import { cpSync, existsSync, globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { root } from './project.ts'

/** Copies packages with all that they depend on, as far as it is installed: other systems' parts aren't. */
export function copyPackages(folder: string, names: Iterable<string>): void {
  const wanted = new Set(names)
  // What is added on the way is visited, too.
  for (const name of wanted) {
    const place = path.join(root, 'node_modules', name)
    if (!existsSync(place)) continue
    cpSync(place, path.join(folder, 'node_modules', name), { recursive: true, verbatimSymlinks: true })
    // A package may bring some of its own, and these then need others.
    for (const file of ['package.json', ...globSync('node_modules/{*,@*/*}/package.json', { cwd: place })]) {
      const { dependencies, optionalDependencies } = JSON.parse(readFileSync(path.join(place, file), 'utf8'))
      for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) wanted.add(needed)
    }
  }
}

/** The packages that a folder's source imports, which runs as it is written. */
export function packagesUsedIn(folder: string): string[] {
  return globSync(`${folder}/**/*.ts`, { cwd: root, exclude: ['**/node_modules/**', '**/testing/**', '**/*.test.ts'] })
    .map((file) => readFileSync(path.join(root, file), 'utf8'))
    .flatMap((source) => [...source.matchAll(/(?:from|import\() ?'((?:@[\w.-]+\/)?[\w][\w.-]*)[^':]*'/g)])
    .map(([, name]) => name!)
}

import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, globSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { releaseEngines } from './model-server.ts'
import { root } from './project.ts'

/** What packages bring that the program never reads: files, folders, or all of one. "*" stands for each package. */
export const leftBehind: Readonly<Record<string, readonly string[]>> = {
  '*': ['**/*.map', '**/*.d.{ts,mts,cts}'],
  '@napi-rs/canvas': ['**'], // documents are read, not drawn
  'node-llama-cpp': ['llama/gitRelease.bundle'],
  'pdfjs-dist': ['build', 'image_decoders', 'legacy/{image_decoders,web}', 'types', 'web'],
  typescript6: ['lib/_tsc.js'],
}

/** Its type files are what the standard library of a person's project is checked against. */
const needsItsTypes = 'typescript6'

/** Copies packages with all that they depend on, as far as it is installed: other systems' parts aren't. */
export function copyPackages(folder: string, names: Iterable<string>, home = ''): void {
  const wanted = new Set(names)
  // What is added on the way is visited, too.
  for (const name of wanted) {
    const place = path.join(root, home, 'node_modules', name)
    if (!existsSync(place) || isLeftBehind(name, '')) continue
    cpSync(place, path.join(folder, home, 'node_modules', name), {
      recursive: true,
      verbatimSymlinks: true,
      filter: (file) => !isLeftBehind(name, path.relative(place, file)),
    })
    // A package may bring some of its own, and these then need others.
    for (const file of ['package.json', ...globSync('node_modules/{*,@*/*}/package.json', { cwd: place })]) {
      const { dependencies, optionalDependencies } = readPackage(path.join(place, file))
      for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) wanted.add(needed)
    }
  }
}

function isLeftBehind(name: string, file: string): boolean {
  // The maker may have installed other engines, too.
  if (name.startsWith('@node-llama-cpp/') && !releaseEngines.includes(name)) return true
  const patterns = [...(name === needsItsTypes ? [] : leftBehind['*']!), ...(leftBehind[name] ?? [])]
  return patterns.some((pattern) => pattern === '**' || path.matchesGlob(file.replaceAll(path.sep, '/'), pattern))
}

/** The packages that a folder's source imports, which runs as it is written. */
export function packagesUsedIn(folder: string): string[] {
  return globSync(`${folder}/**/*.ts`, { cwd: root, exclude: ['**/node_modules/**', '**/testing/**', '**/*.test.ts'] })
    .map((file) => readFileSync(path.join(root, file), 'utf8'))
    .flatMap((source) => [...source.matchAll(/(?:from|import\() ?'((?:@[\w.-]+\/)?[\w][\w.-]*)[^':]*'/g)])
    .map(([, name]) => name!)
}

/** The terms of all packages that a release holds, also of those that are built into its files, and of Node. */
export function licencesOfPackages(): string {
  const places = ['', 'platform/quorlix'].flatMap((home) => {
    const { packages } = readPackage(path.join(root, home, 'package-lock.json'))
    return Object.entries<{ dev?: boolean }>(packages).flatMap(([place, { dev }]) =>
      place && !dev && existsSync(path.join(root, home, place)) ? path.join(root, home, place) : [],
    )
  })
  const nodes = globSync('node_modules/node/node_modules/node-*', { cwd: root }).map((place) => path.join(root, place))
  return [...[...places, ...nodes].map(licenceOf), licencesOfEngines()].join('\n\n')
}

/** The libraries in the engines' packages have terms of their own. These lie only in the source, which comes as a bundle of git. */
function licencesOfEngines(): string {
  const bundle = path.join(root, 'platform/quorlix/node_modules/node-llama-cpp/llama/gitRelease.bundle')
  const source = mkdtempSync(path.join(tmpdir(), 'vantrel-engines-'))
  const git = (...args: string[]) => execFileSync('git', args, { cwd: source, encoding: 'utf8' })
  git('clone', '--quiet', '--bare', bundle, '.')
  const files =
    git('ls-tree', '-r', '--name-only', 'HEAD').match(/^(LICENSE|licenses\/.+|vendor\/.+\/LICENSE.*)$/gm) ?? []
  const texts = files.map((file) => git('show', `HEAD:${file}`).trim())
  rmSync(source, { recursive: true })
  return [`${'='.repeat(80)}\nllama.cpp`, ...texts].join('\n\n')
}

function licenceOf(place: string): string {
  const { name, version, license } = readPackage(path.join(place, 'package.json'))
  const files = readdirSync(place).filter((file) => /^(licen[cs]e|copying|notice|thirdpartynotice)/i.test(file))
  const texts = files.map((file) => readFileSync(path.join(place, file), 'utf8').trim())
  return [`${'='.repeat(80)}\n${name} ${version} (${license ?? 'see below'})`, ...texts].join('\n\n')
}

const readPackage = (file: string) => JSON.parse(readFileSync(file, 'utf8'))

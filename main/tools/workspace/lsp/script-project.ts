import { existsSync, statSync } from 'node:fs'
import path from 'node:path'
import ts from 'typescript6'
import { isInside } from '../../../exec/workspace/paths.ts'
import {
  canonicalizePath,
  checkSource,
  collectSources,
  hasExtension,
  scriptExtensions,
  trySource,
} from './source-files.ts'

const mostFiles = 2500
/** Looking for new files takes at most this share of the time. */
const listingShare = 0.1

const usualOptions: ts.CompilerOptions = {
  target: ts.ScriptTarget.ESNext,
  allowJs: true,
  jsx: ts.JsxEmit.ReactJSX,
  strict: true,
  allowImportingTsExtensions: true,
  esModuleInterop: true,
  resolveJsonModule: true,
}
/** The two belong together: with only one of them from a project, its imports would be looked for in the wrong places. */
const usualModules = { module: ts.ModuleKind.NodeNext, moduleResolution: ts.ModuleResolutionKind.NodeNext }
const fixedOptions = { noEmit: true, skipLibCheck: true }

interface Listing {
  readonly options: ts.CompilerOptions
  readonly files: readonly string[]
}

/** The question that the thread is at, for all projects. What hasn't changed within it isn't looked at again. */
export interface CurrentQuestion {
  number: number
  /** Not 0 when nobody waits for the answer any more. */
  cancelled: Int32Array
}

/** The TypeScript and JavaScript files of a folder, as they are on the disk whenever somebody asks. */
export class ScriptProject {
  readonly service: ts.LanguageService
  readonly #root: string
  readonly #question: CurrentQuestion
  readonly #asked = new Set<string>()
  readonly #texts = new Map<string, { readonly version: string; readonly snapshot: ts.IScriptSnapshot }>()
  #listing: Listing
  #nextListing = 0
  /** When something was last installed. */
  #packages = 0

  constructor(root: string, question: CurrentQuestion) {
    this.#root = root
    this.#question = question
    this.#listing = this.#list()
    this.#packages = this.#packagesTime()
    this.service = ts.createLanguageService(this.#host(), documents)
  }

  /** A file that belongs to the project even when its configuration doesn't list it. */
  add(file: string): void {
    if (isScript(file) && existsSync(file)) this.#asked.add(file)
  }

  /** Finds files, settings and packages that came since the last question. */
  refresh(): void {
    if (performance.now() > this.#nextListing) this.#listing = this.#list()
    const packages = this.#packagesTime()
    // Imports that led nowhere may lead there now.
    if (packages !== this.#packages) this.service.cleanupSemanticCache()
    this.#packages = packages
  }

  #packagesTime = () => statSync(path.join(this.#root, 'node_modules'), { throwIfNoEntry: false })?.mtimeMs ?? 0

  #list(): Listing {
    const start = performance.now()
    const listing = listProject(this.#root)
    const end = performance.now()
    this.#nextListing = end + (end - start) / listingShare
    return listing
  }

  #host(): ts.LanguageServiceHost {
    const { readDirectory, fileExists, directoryExists, getDirectories } = ts.sys
    return {
      readDirectory,
      fileExists,
      directoryExists,
      getDirectories,
      useCaseSensitiveFileNames: () => ts.sys.useCaseSensitiveFileNames,
      readFile: trySource,
      realpath: canonicalizePath,
      getCurrentDirectory: () => this.#root,
      getDefaultLibFileName: ts.getDefaultLibFilePath,
      getCompilationSettings: () => this.#listing.options,
      getScriptFileNames: () => [...new Set([...this.#listing.files, ...this.#asked])],
      getProjectVersion: () => `${this.#question.number}:${this.#asked.size}`,
      getScriptVersion: (file) => this.#text(file)?.version ?? '0',
      getScriptSnapshot: (file) => this.#text(file)?.snapshot,
      getCancellationToken: () => ({ isCancellationRequested: () => Atomics.load(this.#question.cancelled, 0) !== 0 }),
    }
  }

  #text(file: string) {
    const stats = statSync(file, { throwIfNoEntry: false })
    const version = `${stats?.mtimeMs}:${stats?.size}`
    const known = this.#texts.get(file)
    if (stats && known?.version === version) return known
    this.#texts.delete(file)
    const text = stats && trySource(file)
    if (text === undefined) return undefined
    const read = { version, snapshot: ts.ScriptSnapshot.fromString(text) }
    this.#texts.set(file, read)
    return read
  }
}

/** Projects share what they have read of the same packages. */
const documents = ts.createDocumentRegistry(ts.sys.useCaseSensitiveFileNames)

const isScript = (file: string) => hasExtension(file, scriptExtensions)

/** The folder whose `tsconfig.json` a file goes by. Nothing above the workspace counts. */
export function projectRootOf(file: string, workspace: string): string {
  const isFolder = statSync(file, { throwIfNoEntry: false })?.isDirectory()
  for (let folder = isFolder ? file : path.dirname(file); ; folder = path.dirname(folder)) {
    if (existsSync(path.join(folder, 'tsconfig.json'))) return folder
    if (folder === workspace || !isInside(workspace, folder)) return workspace
  }
}

function listProject(root: string): Listing {
  const configured = readConfiguration(path.join(root, 'tsconfig.json'))
  const given = configured?.options ?? {}
  const modules = given.module === undefined && given.moduleResolution === undefined ? usualModules : {}
  const files = configured?.fileNames.slice(0, mostFiles).map(canonicalizePath).filter(isSound) ?? []
  return {
    options: { ...usualOptions, ...modules, ...given, ...fixedOptions },
    files: files.length > 0 ? files : collectSources(root, scriptExtensions, mostFiles),
  }
}

function readConfiguration(file: string): ts.ParsedCommandLine | undefined {
  // A named pipe would hold this thread for ever.
  const readFile = (name: string) => (isSound(name) ? ts.sys.readFile(name) : undefined)
  const { config, error } = ts.readConfigFile(file, readFile)
  return error ? undefined : ts.parseJsonConfigFileContent(config, { ...ts.sys, readFile }, path.dirname(file))
}

function isSound(file: string): boolean {
  try {
    checkSource(file)
    return true
  } catch {
    return false
  }
}

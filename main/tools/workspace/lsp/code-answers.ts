/*
 * Answers the four kinds of questions about code: diagnostics, definitions, references and
 * symbols. A question goes through answer, which picks its handler and hands it a function that
 * finds the script project of a file. Script files are answered by that project's language
 * service, Vesk files by functions of their own that work on names and text. Projects stay open
 * between questions, so each is refreshed on its first use within a question. All lists but
 * definitions and outlines are cut to a limit here.
 */
import { statSync } from 'node:fs'
import type { CodeAnswers, CodePosition, CodeQuestion, CodeWishes, Diagnostic } from './language-results.ts'
import { resolveLinePosition } from './line-position.ts'
import {
  findScriptSymbols,
  scriptDefinitions,
  scriptDiagnostics,
  scriptOutline,
  scriptReferences,
  worstFirst,
} from './script-answers.ts'
import { type CurrentQuestion, projectRootOf, ScriptProject } from './script-project.ts'
import {
  canonicalizePath,
  checkSource,
  collectSources,
  hasExtension,
  readSource,
  resolveNamed,
  scriptExtensions,
  veskExtensions,
} from './source-files.ts'
import { findVeskSymbols, veskDefinitions, veskOutline, veskReferences } from './vesk-answers.ts'
import { veskDiagnostics } from './vesk-checks.ts'

const filesChecked = 120
const mostDiagnostics = 40
const mostReferences = 100
const mostSymbols = 100

/** Answers questions about the code of workspaces. Runs in the language thread: most of it takes long. */
export class LanguageService {
  readonly #projects = new Map<string, ScriptProject>()
  /**
   * One object that is handed to each project, so it is changed in place for a new question.
   * Putting another object here would leave the open projects with the old one.
   */
  readonly #question: CurrentQuestion = { number: 0, cancelled: new Int32Array(1) }
  readonly #onCheckers: () => void

  /** `onCheckers` hears when a checker has started or ended. */
  constructor(onCheckers: () => void) {
    this.#onCheckers = onCheckers
  }

  get projectCount(): number {
    return this.#projects.size
  }

  /** Stops when `cancelled` isn't 0 any more. */
  async answer<Question extends CodeQuestion>(
    question: Question,
    cwd: string,
    wish: CodeWishes[Question],
    cancelled: Int32Array,
  ): Promise<CodeAnswers[Question]> {
    this.#question.number++
    this.#question.cancelled = cancelled
    // Projects already brought up to date for this question. Many files can belong to one project,
    // and it needs one refresh, before the first file is added.
    const refreshed = new Set<ScriptProject>()
    const projectOf = (file: string, root: string) => {
      const project = this.#project(projectRootOf(file, root))
      if (!refreshed.has(project)) project.refresh()
      refreshed.add(project)
      project.add(file)
      return project.service
    }
    return this.#answers[question](canonicalizePath(cwd), wish, projectOf)
  }

  /**
   * Opens a project the first time its root is met and keeps it for later questions.
   */
  #project(root: string): ScriptProject {
    const known = this.#projects.get(root)
    if (known) return known
    const project = new ScriptProject(root, this.#question)
    this.#projects.set(root, project)
    return project
  }

  readonly #answers: Answers = {
    diagnostics: async (root, { paths = [], severity }, serviceOf) => {
      // An empty list means the same as none: the whole workspace. The limit on files holds for
      // each named folder, not for all together.
      const files = paths.length > 0 ? paths.flatMap((named) => filesOf(resolveNamed(root, named))) : filesOf(root)
      const scripts = files.filter((file) => hasExtension(file, scriptExtensions))
      // All are known before the first is checked: another new file would begin the work anew.
      const services = scripts.map((file) => [file, serviceOf(file, root)] as const)
      const found = services.flatMap(([file, service]) => scriptDiagnostics(service, file, root, severity))
      const ofVesk = await veskDiagnostics(files.filter(isVesk), root, this.#onCheckers)
      // The Vesk checks aren't told the severity, so their warnings are taken out here. Asking for
      // "warning" keeps both kinds.
      const isWanted = (each: Diagnostic) => severity !== 'error' || each.severity === 'error'
      // Sorted before the cut, so that what is dropped comes from the end of the order. With 55
      // found, 40 are given, totalCount is 55 and truncated is true.
      const all = [...found, ...ofVesk.filter(isWanted)].sort(worstFirst)
      return {
        diagnostics: all.slice(0, mostDiagnostics),
        totalCount: all.length,
        truncated: all.length > mostDiagnostics,
      }
    },

    definition: async (root, wish, serviceOf) => {
      const { file, offset, name } = placeOf(root, wish)
      // Vesk is looked up by name alone, the offset plays no part. Without a name there is nothing
      // to look for.
      if (isVesk(file)) return { definitions: name ? veskDefinitions(root, name) : [] }
      return { definitions: scriptDefinitions(serviceOf(file, root), file, offset, root) }
    },

    references: async (root, { includeDeclaration = true, maxResults = mostReferences, ...wish }, serviceOf) => {
      const { file, offset, name } = placeOf(root, wish)
      const found = isVesk(file)
        ? (name && veskReferences(root, name)) || []
        : scriptReferences(serviceOf(file, root), file, offset, root)
      // Done before counting, so totalCount leaves out the declarations too.
      const all = includeDeclaration ? found : found.filter(({ isDefinition }) => !isDefinition)
      // Brings any number into 1 to 100: 2.9 becomes 2, 500 becomes 100, and 0 or NaN becomes 1.
      const limit = Math.min(Math.max(Math.floor(maxResults) || 1, 1), mostReferences)
      return { references: all.slice(0, limit), totalCount: all.length, truncated: all.length > limit }
    },

    symbols: async (root, { filePath = '', query = '' }, serviceOf) => {
      const sought = query.trim().toLowerCase()
      // A file wins over a search of the workspace; the query then narrows its outline.
      if (filePath.trim()) {
        const file = resolveNamed(root, filePath)
        const text = readSource(file)
        const isOfVesk = isVesk(file)
        return {
          symbols: isOfVesk
            ? veskOutline(root, file, text, sought)
            : scriptOutline(serviceOf(file, root), file, root, sought),
        }
      }
      if (!sought) return { symbols: [] }
      // Script symbols come first, so 100 of them leave no room for Vesk ones. The script search
      // gets the query in its own case, the Vesk search in lower case.
      const found = [...findScriptSymbols(serviceOf(root, root), root, query.trim()), ...findVeskSymbols(root, sought)]
      return { symbols: found.slice(0, mostSymbols) }
    },
  }
}

type ServiceOf = (file: string, root: string) => ScriptProject['service']
/**
 * Ties each question to its own wish and answer. A question added to CodeQuestion doesn't compile
 * until it has a handler.
 */
type Answers = {
  readonly [Question in CodeQuestion]: (
    root: string,
    wish: CodeWishes[Question],
    serviceOf: ServiceOf,
  ) => Promise<CodeAnswers[Question]>
}

const isVesk = (file: string) => hasExtension(file, veskExtensions)

/** A file itself, or what can be checked in a folder. */
function filesOf(named: string): readonly string[] {
  // A path that doesn't exist gives undefined instead of throwing here, and goes on to checkSource
  // as a file does.
  if (statSync(named, { throwIfNoEntry: false })?.isDirectory()) {
    return collectSources(named, [...scriptExtensions, ...veskExtensions], filesChecked)
  }
  checkSource(named)
  return [named]
}

/** The place that is meant, and the name that stands there. */
function placeOf(root: string, { filePath, ...wish }: CodePosition) {
  const file = resolveNamed(root, filePath)
  const text = readSource(file)
  const { offset } = resolveLinePosition(text, wish)
  // Without a symbol, the first identifier from the offset on is taken. In "fn cup() { brew() }",
  // character 12 gives offset 11 and the name "brew". It stays undefined when no identifier
  // follows.
  const name = wish.symbol?.trim() || /[A-Za-z_$][\w$]*/.exec(text.slice(offset))?.[0]
  return { file, offset, name }
}

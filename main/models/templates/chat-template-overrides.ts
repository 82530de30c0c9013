import { createHash } from 'node:crypto'
import { readFile, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { Result, Schema } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'

/** A template that takes the place of one that a model brings and that doesn't work. Digests are SHA-256. */
const Override = Schema.Struct({
  id: Schema.String,
  /** Of the model's own template. */
  embeddedTemplateSha256: Schema.String,
  fileSha256: Schema.String,
  /** Below the folder of templates. */
  templateFileName: Schema.String,
  /** Builds of the server for which it holds: `*` is any, `b4*` whatever begins so. */
  engineBuilds: Schema.Array(Schema.String),
})
export interface ChatTemplateOverrideEntry extends Schema.Schema.Type<typeof Override> {}

const decodeIndex = Schema.decodeUnknownResult(
  Schema.Struct({ schemaVersion: Schema.Literal(1), entries: Schema.Array(Override) }),
)

export type ChatTemplateOverrideResolution =
  | { readonly status: 'none' }
  | { readonly status: 'applied'; readonly overrideId: string; readonly templatePath: string }
  | {
      readonly status: 'invalid_override_path' | 'missing_override_file' | 'sha256_mismatch'
      readonly overrideId: string
      readonly reason: string
    }

const MOST_BYTES = 1_048_576

/** The person's templates, as an index file in their folder names them. */
export class ChatTemplateOverrideIndex {
  readonly #folder: string

  constructor(homeDir: string) {
    this.#folder = path.join(homeDir, '.vantrel', 'models', 'template-overrides')
  }

  /** The file that takes the place of a model's template. Null leaves the model its own, also when something is wrong. */
  async findFor(embeddedTemplateSha256: string | null): Promise<string | null> {
    if (!embeddedTemplateSha256) return null
    try {
      const found = await this.resolve(embeddedTemplateSha256)
      if (found.status === 'applied') return found.templatePath
      if (found.status !== 'none') throw new Error(found.reason)
    } catch (error) {
      logNonFatalError('chat-templates', error, 'resolve')
    }
    return null
  }

  /** Fails when the index file is damaged. */
  async resolve(embeddedTemplateSha256: string, engineBuild = 'unknown'): Promise<ChatTemplateOverrideResolution> {
    const digest = embeddedTemplateSha256.trim().toLowerCase()
    const entries = (await this.#load()).filter((entry) => digestOf(entry.embeddedTemplateSha256) === digest)
    const fits = (isWanted: (selector: string) => boolean) =>
      entries.find(({ engineBuilds }) =>
        engineBuilds.some((selector) => isWanted(selector.trim()) && isBuild(selector.trim(), engineBuild)),
      )
    // What names a build goes before what holds for all.
    const entry = fits((selector) => selector !== '*') ?? fits(() => true)
    return entry ? this.#open(entry) : { status: 'none' }
  }

  async #load(): Promise<readonly ChatTemplateOverrideEntry[]> {
    const json = await readFile(path.join(this.#folder, 'index.json'), 'utf8').catch((error) => {
      if (error.code === 'ENOENT') return null // most people have none
      throw error
    })
    if (json === null) return []
    const index = decodeIndex(JSON.parse(json))
    if (Result.isFailure(index)) throw new Error('Invalid ChatTemplateOverrideIndex JSON schema.')
    // Of two with the same id the later one counts, in the place of the first.
    const byId = new Map<string, ChatTemplateOverrideEntry>()
    for (const entry of index.success.entries) {
      try {
        checkOverride(entry)
        byId.set(`${digestOf(entry.embeddedTemplateSha256)} ${entry.id}`, entry)
      } catch (error) {
        logNonFatalError('chat-templates', error, entry.id)
      }
    }
    return [...byId.values()]
  }

  async #open({
    fileSha256,
    id: overrideId,
    templateFileName,
  }: ChatTemplateOverrideEntry): Promise<ChatTemplateOverrideResolution> {
    const name = templateFileName.trim()
    const refuse = (status: 'invalid_override_path' | 'missing_override_file' | 'sha256_mismatch', reason: string) =>
      ({ status, overrideId, reason }) as const
    const places = [this.#folder, path.join(this.#folder, name)].map((place) => realpath(place).catch(() => null))
    const [folder, file] = await Promise.all(places)
    if (!folder || !file) {
      return refuse('missing_override_file', `Override template file '${name}' does not exist in templatesDir.`)
    }
    if (!file.startsWith(folder + path.sep)) {
      return refuse('invalid_override_path', 'Override template resolved outside templatesDir via symlink.')
    }
    const found = await stat(file)
    if (!found.isFile() || found.size === 0 || found.size > MOST_BYTES) {
      const reason = `Override template must be a non-empty regular file <= ${MOST_BYTES} bytes.`
      return refuse('invalid_override_path', reason)
    }
    const content = await readFile(file).catch(() => null)
    if (!content) return refuse('missing_override_file', `Unable to read override template '${name}'.`)
    const [wanted, actual] = [digestOf(fileSha256), createHash('sha256').update(content).digest('hex')]
    if (wanted !== actual) {
      return refuse('sha256_mismatch', `Override template SHA-256 mismatch (expected ${wanted}, got ${actual}).`)
    }
    // The server reads a copy that nobody changes after the check.
    const templatePath = path.join(this.#folder, '.verified', `${actual}.jinja`)
    await writeFileAtomic(templatePath, content)
    return { status: 'applied', overrideId, templatePath }
  }
}

const digestOf = (text: string) => text.trim().toLowerCase()

const isBuild = (selector: string, build: string) =>
  selector.endsWith('*') ? build.startsWith(selector.slice(0, -1)) : selector === build

/** Fails with what is wrong. */
function checkOverride(entry: ChatTemplateOverrideEntry): void {
  const { engineBuilds, id, templateFileName } = entry
  for (const field of ['embeddedTemplateSha256', 'fileSha256'] as const) {
    if (/^[0-9a-f]{64}$/.test(digestOf(entry[field]))) continue
    throw new Error(`Invalid ${field} on override '${id}': expected 64-char hex digest.`)
  }
  const refusal = refusalOfPath(templateFileName.trim())
  if (refusal) throw new Error(`Invalid templateFileName on override '${id}': ${refusal}`)
  if (engineBuilds.length === 0) throw new Error(`Override '${id}' must specify at least one engineBuild selector.`)
}

function refusalOfPath(name: string): string | null {
  if (!/\.jinja$/i.test(name)) return 'Override template file must have a .jinja extension.'
  if (/^[a-z]+:\/\//i.test(name)) {
    return 'Remote URLs are forbidden in ChatTemplateOverrideIndex; only local .jinja files are allowed.'
  }
  if (path.isAbsolute(name) || name.includes('\\')) {
    return 'Override template file must be a relative path inside templatesDir.'
  }
  return path.posix.normalize(name).startsWith('../') ? 'Path traversal outside templatesDir is forbidden.' : null
}

import { readFileSync } from 'node:fs'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { repositoryUrl } from '../catalogue/hugging-face.ts'
import { normalizeHfToken } from '../gguf/hugging-face-token.ts'

/** The place of the token that the person has given. */
export interface TokenSlot {
  load(): string | null
  save(token: string): void
  clear(): void
}

export interface TokenSources {
  readonly slot?: TokenSlot
  readonly env: NodeJS.ProcessEnv
  readonly homeDir: string
}

/** Other programs may write one at any time, but pages ask several times a second. */
const TRUSTED_MS = 5000

/** Shows Hugging Face who downloads: the person's own token, that of the environment, or one that other tools have left. */
export class HuggingFaceTokens {
  readonly #sources: TokenSources
  #found: { readonly token: string | null; readonly at: number } | null = null

  constructor(sources: TokenSources) {
    this.#sources = sources
  }

  get token(): string | null {
    if (!this.#found || performance.now() - this.#found.at > TRUSTED_MS) {
      this.#found = { token: this.#find(), at: performance.now() }
    }
    return this.#found.token
  }

  save(token: string): void {
    const { slot } = this.#sources
    if (!slot) throw new Error('No secretStorage configured to persist Hugging Face token.')
    slot.save(normalizeHfToken(token))
    this.#found = null
  }

  clear(): void {
    this.#sources.slot?.clear()
    this.#found = null
  }

  #find(): string | null {
    const { env, homeDir, slot } = this.#sources
    const fileIn = (...names: string[]) => readIfThere(path.join(homeDir, ...names))
    const places = [
      () => slot?.load(),
      () => env.HF_TOKEN,
      () => fileIn('.vantrel', 'hf-token'),
      () => fileIn('.cache', 'huggingface', 'token'),
    ]
    for (const read of places) {
      try {
        const text = read()
        if (text) return normalizeHfToken(text)
      } catch (error) {
        logNonFatalError('sidecars/store', error, 'hf-token')
      }
    }
    return null
  }
}

function readIfThere(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

/** A token is a password: only the host that gave it out may see it. */
export const isHuggingFaceUrl = (url: string): boolean =>
  URL.parse(url)?.origin === URL.parse(repositoryUrl(''))?.origin

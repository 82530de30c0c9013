import type { EnvironmentRepoRef } from './environments.ts'

const DEFAULT_REF = 'main'

/**
 * Reads a repository as people write it: `owner/name`, `owner/name@branch`, its page's address or the one that it is
 * cloned from.
 */
export function parseGithubRepoSpec(text: string): Required<EnvironmentRepoRef> | null {
  const spec = text
    .trim()
    .replace(/^https?:\/\/github\.com\//i, '')
    .replace(/^git@github\.com:/i, '')
    .replace(/(?:\.git|\/)+$/i, '')
  const at = spec.indexOf('@', 1)
  const slug = (at < 0 ? spec : spec.slice(0, at)).trim()
  const ref = (at < 0 ? '' : spec.slice(at + 1).trim()) || DEFAULT_REF
  return isValidRepoSlug(slug) && isValidGitRef(ref) ? { slug, ref, dir: slug.slice(slug.indexOf('/') + 1) } : null
}

/** The `owner/name` of such a text. */
export const repoSlugFromSpec = (text: string): string | null => parseGithubRepoSpec(text)?.slug ?? null

/** Neither part begins with a dot, so none leads out of a folder. */
const isValidRepoSlug = (slug: string) => slug.length <= 128 && /^(?!\.)[\w.-]+\/(?!\.)[\w.-]+$/.test(slug)

/** What begins with a dash would be an option for git. */
const isValidGitRef = (ref: string) =>
  ref.length <= 128 && /^[\w.][\w./-]*$/.test(ref) && !ref.endsWith('/') && !ref.includes('..')

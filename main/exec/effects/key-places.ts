/** Keys and passwords, from the home folder of whoever they belong to. */
export const keyFolders = [
  ...['.ssh', '.aws', '.gnupg', '.kube', '.azure', '.config/gcloud', '.config/gh', '.password-store'],
  ...['.local/share/keyrings', 'Library/Keychains'],
]
export const keyFiles = ['.netrc', '.npmrc', '.pypirc', '.pgpass', '.git-credentials', '.docker/config.json']

/** Browsers and other programs need them where they run, so that a sandbox leaves them alone. */
const signIns = [
  ...['.mozilla', '.config/google-chrome', '.config/chromium', '.config/microsoft-edge', '.config/BraveSoftware'],
  ...['Library/Application Support/Google/Chrome', 'Library/Application Support/Firefox', 'Library/Cookies'],
  ...['.cargo/credentials.toml', '.gem/credentials', '.terraform.d/credentials.tfrc.json', '.vault-token', '.my.cnf'],
  ...['.claude/.credentials.json', '.codex/auth.json'],
]

const keyPlaces = [...keyFolders, ...keyFiles, ...signIns].map((place) => place.split('/'))

const homes = /^(?:\/root|\/(?:home|Users)\/[^/]+|\/~)\/(.+)/
/** Linux shows there with what a program was started. */
const environments = /^\/proc\/(?:.+\/)?environ$/

/** Whether an absolute path leads to somebody's keys. In it `*`, `?` and `[…]` stand for what a shell makes of them. */
export function leadsToKeys(file: string, home: string): boolean {
  const inHome = file.startsWith(`${home}/`) ? file.slice(home.length + 1) : homes.exec(file)?.[1]
  if (inHome === undefined) return environments.test(file)
  const names = inHome.split('/')
  return keyPlaces.some(
    (wanted) => names.length >= wanted.length && wanted.every((name, index) => mayBe(names[index]!, name)),
  )
}

const named = [...keyFolders, ...keyFiles].map((place) => place.replaceAll('.', '\\.')).join('|')
const keysInText = new RegExp(`[/'"~](?:${named})(?![\\w-])`)

/** Whether code reads or writes such a place: `open(home + '/.aws/credentials')`, `Path.home() / '.ssh'`. */
export const namesKeys = (text: string): boolean => keysInText.test(text)

/** A name with several stars could take for ever to compare, and is nobody's way to write a name. */
function mayBe(pattern: string, name: string): boolean {
  const [all, list] = /\{([^{}]*)\}/.exec(pattern) ?? []
  if (all && list !== undefined) {
    const [before = '', after = ''] = pattern.split(all)
    // One short list is how people write it.
    return (
      after.includes('{') || list.length > 200 || list.split(',').some((word) => mayBe(before + word + after, name))
    )
  }
  if (!/[*?[]/.test(pattern)) return pattern.toLowerCase() === name.toLowerCase()
  const parts = pattern.replace(/\[[^\]]*\]/g, '?').split(/\*+/)
  if (parts.length > 3) return true
  const source = parts.map((part) => part.replace(/[.+^${}()|\\]/g, '\\$&').replaceAll('?', '.')).join('.*')
  // Without its dot, a pattern leaves out hidden files.
  return (pattern.startsWith('.') || !name.startsWith('.')) && new RegExp(`^${source}$`, 'i').test(name)
}

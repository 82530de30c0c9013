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
  ...['.claude/.credentials.json', '.codex/auth.json', '.appstoreconnect', '.fastlane', '.sentryclirc', '.p4tickets'],
  ...['.gradle/gradle.properties', '.m2/settings.xml', '.m2/settings-security.xml', '.nuget/NuGet/NuGet.Config'],
  ...['.subversion/auth', '.config/glab-cli', '.config/rclone', '.s3cfg', '.boto', '.databrickscfg', '.Renviron'],
  ...['.dbt/profiles.yml', '.snowflake', '.snowsql', '.duckdb/stored_secrets', '.kaggle/kaggle.json'],
  '.cache/huggingface/token',
]

const keyPlaces = [...keyFolders, ...keyFiles, ...signIns].map((place) => place.toLowerCase().split('/'))

const homes = /^(?:\/root|(?:[A-Za-z]:)?\/(?:home|Users)\/[^/]+|\/~)\/(.+)/
/** Linux shows there with what a program was started. */
const environments = /^\/proc\/(?:.+\/)?environ$/
/** The folders and open files of each process. For a command they lead to other places than for whoever judges it. */
export const leadsThroughProcess = (file: string): boolean =>
  /^\/proc\/(?:.+\/)?(?:cwd|root|fd\/(?:[3-9]|\d\d+))(?:\/|$)/.test(file)

/** Whether an absolute path leads to somebody's keys. In it `*`, `?`, `[…]` and `{…,…}` stand for what a shell makes of them. */
export function leadsToKeys(file: string, home: string): boolean {
  const inHome = file.startsWith(`${home}/`) ? file.slice(home.length + 1) : homes.exec(file)?.[1]
  if (inHome === undefined) return environments.test(file) || leadsThroughProcess(file)
  // Made to be handed on.
  if (/^\.ssh\/[^/*?[{]+\.pub$/.test(inHome)) return false
  const names = inHome.split('/').map(matcherOf)
  return keyPlaces.some((wanted) => names.length >= wanted.length && wanted.every((name, index) => names[index]!(name)))
}

const named = [...keyFolders, ...keyFiles].map((place) => place.replaceAll('.', '\\.')).join('|')
const keysInText = new RegExp(`[/'"~](?:${named})(?![\\w-])`)

/** Whether code reads or writes such a place: `open(home + '/.aws/credentials')`, `Path.home() / '.ssh'`. */
export const namesKeys = (text: string): boolean => keysInText.test(text)

/** `{a..c}` may be any name. Of numbers, a list stands there by now. */
const wild = /[*?[]|\{[^{}]*(?:,|\.\.)/
export const isPattern = (name: string): boolean => wild.test(name)

/** In letters. With several braces in a word, its names could be billions. */
const longestNames = 20_000

/** `draft.{txt,md}` is two names, `{a,b}.{txt,md}` four, and `{a,{b,c}}` three. */
export function namesInBraces(word: string): readonly string[] {
  let names: readonly string[] = [word]
  while (names.some((name) => braces.test(name))) {
    names = [...new Set(names.flatMap(withoutInnerBraces))]
    if (names.join('').length > longestNames) return [word]
  }
  return names
}
const braces = /\{([^{},]*,[^{}]*)\}/

function withoutInnerBraces(word: string): readonly string[] {
  const [all = '', list] = braces.exec(word) ?? []
  return list === undefined ? [word] : list.split(',').map((name) => word.replace(all, () => name))
}

/**
 * What a shell takes a name with stars for: without its dot, it leaves out hidden files, as `find` doesn't. One with many
 * stars could take for ever to compare: it may be any.
 */
export function patternOf(name: string, findsHidden = false): RegExp {
  if (name.split(/\*+/).length > 4 || name.length > longestName) return /^/
  return new RegExp(`^${!findsHidden && /^[*?[]/.test(name) ? '(?!\\.)' : ''}${sourceOf(name)}$`, 'is')
}
const longestName = 255

const sourceOf = (name: string): string =>
  name.replace(/\{([^{}]*,[^{}]*)\}|\{[^{}]*\.\.[^{}]*\}|\[(?:\[:\w+:\]|[^\]])+\]|\*+|./gs, (part, list?: string) => {
    if (list !== undefined) return `(?:${list.split(',').map(sourceOf).join('|')})`
    if (/^(?:\*|\{.)/.test(part)) return '.*'
    return part === '?' || part.length > 1 ? '.' : RegExp.escape(part)
  })

/** Whether a name, perhaps with stars, may stand for one in small letters. */
function matcherOf(name: string): (wanted: string) => boolean {
  const [plain, pattern] = [name.toLowerCase(), isPattern(name) ? patternOf(name) : undefined]
  return (wanted) => pattern?.test(wanted) ?? wanted === plain
}

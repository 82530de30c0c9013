/** One of git's settings, as `git config --list` tells it. */
export interface GitSetting {
  /** All in lower case but for what stands between the first and the last dot. */
  readonly name: string
  /** Nothing where only the name stands, which means "true". */
  readonly value: string | undefined
}

/**
 * What a repository may set for those who only look at it: none of it starts a program or names another computer that git
 * would ask by itself. Each version of git knows more that does, so whatever isn't here counts as harmful. Behind a star
 * stands what is set for one branch, address or kind of file.
 */
const harmless: Readonly<Record<string, string>> = {
  // How files are compared.
  core: `filemode ignorecase precomposeunicode symlinks trustctime checkstat ignorestat bigfilethreshold maxtreedepth
    autocrlf eol safecrlf checkroundtripencoding whitespace longpaths hidedotfiles protecthfs protectntfs quotepath
    excludesfile attributesfile sparsecheckout sparsecheckoutcone
    repositoryformatversion bare logallrefupdates sharedrepository usereplacerefs warnambiguousrefs abbrev
    untrackedcache preloadindex fscache splitindex commitgraph multipackindex compression loosecompression fsync fsyncmethod`,
  diff: `algorithm renames renamelimit indentheuristic ignoresubmodules context interhunkcontext wordregex relative
    mnemonicprefix noprefix srcprefix dstprefix suppressblankempty colormoved colormovedws statgraphwidth`,
  'diff.*': 'algorithm binary funcname xfuncname wordregex',
  status: 'showuntrackedfiles relativepaths renames renamelimit aheadbehind branch short showstash',
  apply: 'ignorewhitespace whitespace',
  merge: 'conflictstyle renames renamelimit directoryrenames renormalize',
  // How they are stored.
  extensions: 'objectformat compatobjectformat refstorage relativeworktrees preciousobjects noop',
  index: 'version sparse threads skiphash recordendofindexentries recordoffsettable',
  feature: 'manyfiles experimental',
  i18n: 'commitencoding logoutputencoding',
  // Branches, people and addresses.
  init: 'defaultbranch',
  branch: 'sort autosetupmerge autosetuprebase',
  'branch.*': 'remote merge rebase pushremote description',
  user: 'name email useconfigonly',
  author: 'name email',
  committer: 'name email',
  remote: 'pushdefault',
  'remote.*': 'url pushurl fetch push mirror prune prunetags tagopt skipdefaultupdate skipfetchall followremotehead',
  'url.*': 'insteadof pushinsteadof',
  submodule: 'active',
  'submodule.*': 'url active branch ignore',
  lfs: 'repositoryformatversion',
}

const harmlessNames = new Set(
  Object.entries(harmless).flatMap(([section, keys]) => keys.split(/\s+/).map((key) => `${section}.${key}`)),
)

/** As git-lfs writes it where it is installed for one repository alone. */
const filterOfLfs: Readonly<Record<string, string>> = {
  'filter.lfs.clean': 'git-lfs clean -- %f',
  'filter.lfs.smudge': 'git-lfs smudge -- %f',
  'filter.lfs.process': 'git-lfs filter-process',
  'filter.lfs.required': 'true',
}

/** Whether git starts nothing because a repository has this setting, however it only looks. */
export const isHarmlessSetting = ({ name, value }: GitSetting): boolean =>
  harmlessNames.has(name.replace(/\..*\./s, '.*.')) || (value !== undefined && filterOfLfs[name] === value)

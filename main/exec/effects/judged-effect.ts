import { isInside } from '../workspace/paths.ts'

/** What a call does to the computer and beyond. */
export type CallEffect =
  | 'looks'
  | 'looksOutside'
  | 'changes'
  /** What git could give back, as far as the call itself tells. */
  | 'deletes'
  /** Another agent gets work, in a copy of the project. */
  | 'handsOver'
  /** Work that isn't committed. */
  | 'loses'
  /** Reads keys or passwords. */
  | 'private'
  | 'changesOutside'
  /** Nobody can tell from the call. */
  | 'unclear'
  /** Something leaves this computer. */
  | 'leaves'
  | 'spends'

export interface JudgedEffect {
  readonly effect: CallEffect
  /** The command that does it, among others of a line. */
  readonly command?: string
  /** For the person, where the effect alone doesn't say it. */
  readonly reason?: string
  /** What the person may have ordered by it. */
  readonly verb?: Verb
  /**
   * Files that the command names and changes, moves or deletes: absolute paths behind all links, perhaps with stars. Without
   * them it may change any.
   */
  readonly endangers?: readonly string[]
  /** Behind the stars of `endangers` it concerns only files that are called like one of these, at any depth. */
  readonly namesakesOf?: string
  /** What these have held is still there, perhaps at another place, as behind `>>` and `mv`. */
  readonly isSparing?: true
  /** Where that place is, if the command tells: an absolute path. */
  readonly movedTo?: string
  /** Unnamed files that it makes have an original elsewhere. */
  readonly isCopying?: true
  /** It puts text there, and does no more: `>`, `tee`, `sort -o`. */
  readonly isWriting?: true
  /** Git throws away what isn't committed in its repository: all of it, or what `endangers` names. */
  readonly discards?: Discarded
  /**
   * The line may change other files than it names: by a link, by a setting of the shell, by a name with the date, or because a
   * `cd` has perhaps led elsewhere.
   */
  readonly isMisleading?: true
  /** Takes whole folders. */
  readonly isSweeping?: true
  /** It tells that there are keys, and what they are called. */
  readonly namesKeys?: true
  /** A database remembers it, whatever happens to files. */
  readonly isInDatabase?: true
  /** It changes who may read, write or run the files that `endangers` names. Nobody keeps that. */
  readonly changesRights?: true
  /** Of git. Nothing leads to their commits any more. */
  readonly deletesBranches?: true
  /** Later commands may send to another place than the name of a remote has stood for. */
  readonly redirects?: true
  /** The folder in which git only looks, unless settings there make it run programs. */
  readonly looksByGit?: string
}

export const writing = (effects: readonly JudgedEffect[]): readonly JudgedEffect[] =>
  effects.map((judged) => (judged.endangers ? { ...judged, isWriting: true } : judged))

/** `mv a b; rm b` deletes `a`. */
export function withMoved(effects: readonly JudgedEffect[]): readonly JudgedEffect[] {
  const moved: JudgedEffect[] = []
  return effects.flatMap((judged) => {
    if (judged.movedTo !== undefined) moved.push(judged)
    const { effect, endangers: deleted = [] } = judged
    if (effect !== 'deletes') return judged
    const gone = moved.filter(({ movedTo = '' }) => deleted.some((place) => isInside(place, movedTo)))
    const sources = gone.flatMap(({ endangers = [] }) => endangers)
    return sources.length > 0 ? [judged, { ...judged, endangers: sources }] : judged
  })
}

export interface Discarded {
  /** In it or in one around it lies the repository. */
  readonly folder: string
  readonly kinds: readonly ('changed' | 'new' | 'ignored')[]
}

export type Verb = 'commit' | 'push' | 'force-push' | 'open-pull-request' | 'publish' | 'release' | 'deploy' | 'upload'

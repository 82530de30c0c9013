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
   * Files that the command names and gives another content, moves or deletes: absolute paths behind all links, perhaps
   * with stars.
   */
  readonly touches?: readonly string[]
  /** Files of which nothing is left. Where only the shell knows their names, it is their folder, which isn't touched. */
  readonly endangers?: readonly string[]
  /** Takes whole folders. */
  readonly isSweeping?: true
  /** Later commands may send to another place than the name of a remote has stood for. */
  readonly redirects?: true
  /** The folder in which git only looks, unless settings there make it run programs. */
  readonly looksByGit?: string
}

export type Verb = 'commit' | 'push' | 'force-push' | 'open-pull-request' | 'publish' | 'release' | 'deploy' | 'upload'

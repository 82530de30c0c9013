import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { cannotKeepDataIn } from '#platform/shell/cannot-start.ts'
import type { StringCipher } from '#platform/shell/types.ts'
import { type DesktopPrefs, defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { booleanOf, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { ThemeSnapshot } from '#shared/theme/darklit.ts'
import { resolveConfigRoot } from '../env/config-folder.ts'
import { isSilent, resolveDirectory } from '../files/resolve-directory.ts'
import { changePrefs, readPrefs } from './prefs.ts'
import { IN_MEMORY, openStoreFile, type StoreFile } from './store-file.ts'

/** Where a window was last. Without `x` and `y` it opens in the middle. */
export interface WindowPlacement {
  x?: number
  y?: number
  width: number
  height: number
  isMaximized: boolean
}

export interface WorkspaceState {
  cwd: string
  /** Newest first; begins with the current folder. */
  recentCwds: string[]
}

export type SecretCipher = Pick<StringCipher, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'>

const listedFolders = 8
const mostOtherKeyrings = 3

let processStore: DesktopStore | undefined

/** The process's one store, opened when it's first needed. */
export function getDesktopStore(): DesktopStore {
  processStore ??= openProcessStore()
  return processStore
}

function openProcessStore(): DesktopStore {
  try {
    return openDesktopStore()
  } catch (error) {
    throw cannotKeepDataIn(resolveConfigRoot(), error)
  }
}

export function openDesktopStore(dbPath = path.join(resolveConfigRoot(), 'desktop.db')): DesktopStore {
  return new DesktopStore(dbPath)
}

/**
 * What the program remembers of a person: settings, folders, the window's place, and secrets that the keyring's key
 * seals. Reading never fails: what can't be read is missing. A write that fails is reported and lost, except for a
 * secret's.
 */
export class DesktopStore {
  readonly dbPath: string
  readonly #file: StoreFile
  /** As they are stored. Once they are known, a fault of the database can't take them back. */
  #prefs: Readonly<DesktopPrefs> | undefined
  /** The same with what follows from other things. */
  #effectivePrefs: Readonly<DesktopPrefs> | undefined
  #arePrefsKept = true
  /** Folders that have been listed. */
  readonly #found = new Set<string>()

  constructor(dbPath: string) {
    this.dbPath = dbPath
    this.#file = openStoreFile(dbPath)
    if (dbPath !== IN_MEMORY && this.#read('workspace.cwd') === undefined) this.#importOlderState()
  }

  /** False when the disk didn't take the last change of a setting: it holds until the program ends. */
  get arePrefsKept(): boolean {
    return this.#arePrefsKept
  }

  getPrefs(): Readonly<DesktopPrefs> {
    if (this.#effectivePrefs) return this.#effectivePrefs
    const stored = this.#storedPrefs()
    const interactiveApprovals = stored.interactiveApprovals ?? this.#read('workspace.cwd') === undefined
    const effective = Object.freeze({ ...stored, interactiveApprovals })
    if (this.#prefs) this.#effectivePrefs = effective
    return effective
  }

  #storedPrefs(): Readonly<DesktopPrefs> {
    if (this.#prefs) return this.#prefs
    try {
      const stored = this.#file.read('desktop.prefs')
      this.#prefs = stored === undefined ? defaultDesktopPrefs : Object.freeze(readPrefs(stored))
      return this.#prefs
    } catch (error) {
      report(error, 'read-prefs')
      // The next change is written over them.
      attempt('keep-unreadable-prefs', () => this.#file.copy('desktop.prefs', 'desktop.prefs.unreadable'))
      return defaultDesktopPrefs
    }
  }

  /** Changes some settings and gives all of them. A value that a setting can't have is left out. */
  savePrefs(patch: Partial<DesktopPrefs>): Readonly<DesktopPrefs> {
    this.#prefs = Object.freeze(changePrefs(this.#storedPrefs(), patch))
    this.#effectivePrefs = undefined
    this.#arePrefsKept = this.#write('desktop.prefs', this.#prefs)
    return this.getPrefs()
  }

  getWorkspaceState(): WorkspaceState {
    const [last = '', ...recent] = this.rememberedFolders()
    const cwd = resolveDirectory(last) ?? homeFolder()
    return { cwd, recentCwds: this.#folderList(cwd, recent) }
  }

  /** The current folder and the recent ones, whether or not they are there. */
  rememberedFolders(): string[] {
    const recent = attempt('read-recent-folders', () => this.#file.recentFolders()) ?? []
    return [textOf(this.#read('workspace.cwd')) ?? '', ...recent]
  }

  /** Makes a folder the current one and gives the list of recent folders that begins with it. */
  saveWorkspaceState(folder: string, recentFolders: readonly string[]): string[] {
    const cwd = resolveDirectory(folder) ?? homeFolder()
    const recentCwds = this.#folderList(cwd, recentFolders)
    this.#write('workspace.cwd', cwd)
    this.#effectivePrefs = undefined
    attempt('save-recent-folders', () => this.#file.rememberFolders(recentCwds))
    return recentCwds
  }

  /**
   * The current folder and those of the others that exist or whose drive is silent, each once. What was found stays until the
   * next start.
   */
  #folderList(cwd: string, others: readonly string[]): string[] {
    const isKept = (folder: string) => this.#found.has(folder) || isSilent(folder)
    const existing = others.map((folder) => (isKept(folder) ? folder : resolveDirectory(folder)))
    const list = [...new Set([cwd, ...existing.filter((folder) => folder !== null)])].slice(0, listedFolders)
    for (const folder of list) this.#found.add(folder)
    return list
  }

  getWindowState(): WindowPlacement | null {
    const stored = recordOf(this.#read('window.state'))
    const size = { width: Number(stored?.width), height: Number(stored?.height) }
    if (!stored || !Object.values(size).every((length) => length > 0 && length < Number.POSITIVE_INFINITY)) return null
    return { x: numberOf(stored.x), y: numberOf(stored.y), ...size, isMaximized: Boolean(stored.isMaximized) }
  }

  saveWindowState(placement: WindowPlacement): void {
    this.#write('window.state', placement)
  }

  getThemeSnapshot(): ThemeSnapshot | null {
    const stored = recordOf(this.#read('theme.snapshot'))
    const id = textOf(stored?.id)
    const isDark = booleanOf(stored?.isDark)
    const backgroundColor = textOf(stored?.backgroundColor)
    const symbolColor = textOf(stored?.symbolColor)
    if (id === undefined || isDark === undefined || backgroundColor === undefined || symbolColor === undefined) {
      return null
    }
    return { id, isDark, backgroundColor, symbolColor }
  }

  saveThemeSnapshot(snapshot: ThemeSnapshot): void {
    this.#write('theme.snapshot', snapshot)
  }

  /** Null also for a secret that the keyring doesn't open now. */
  getSecret(name: string, cipher?: SecretCipher): string | null {
    const [plain] = this.#storedSecrets(name, 'plain')
    if (plain) return this.#sealPlainSecret(name, Buffer.from(plain, 'base64').toString(), cipher)
    if (!cipher?.isEncryptionAvailable()) return null
    for (const sealed of this.#storedSecrets(name, 'encrypted')) {
      const secret = unseal(sealed, cipher)
      if (secret !== undefined) return secret
    }
    return null
  }

  /** Fails when the secret can't be kept safely, or not at all. */
  setSecret(name: string, secret: string, cipher?: SecretCipher): void {
    if (!name.trim()) return
    if (!cipher?.isEncryptionAvailable()) {
      throw new Error(
        "Desktop secret encryption unavailable: the system's keyring can't be used, so nothing was stored.",
      )
    }
    const sealed = Buffer.from(cipher.encryptString(secret)).toString('base64')
    this.#keepSealed(name, [sealed, ...this.#sealedByOthers(name, cipher)])
  }

  /** Without the keyring nobody can tell whose it is, and all that bears the name goes. */
  deleteSecret(name: string, cipher?: SecretCipher): void {
    const others = cipher?.isEncryptionAvailable() ? this.#sealedByOthers(name, cipher) : []
    attempt('delete-secret', () => this.#keepSealed(name, others))
  }

  close(): void {
    attempt('close', () => this.#file.close())
  }

  /** As they are stored, the newest first. */
  #storedSecrets(name: string, mode: 'plain' | 'encrypted'): string[] {
    const stored = recordOf(this.#read(secretKey(name)))
    if (stored?.mode !== mode) return []
    return [textOf(stored.payload) ?? '', ...listOf(stored.others, textOf)].filter(Boolean)
  }

  /** A program run from its source has another keyring than the installed one. Each keeps its own secret of a name. */
  #sealedByOthers(name: string, cipher: SecretCipher): string[] {
    return this.#storedSecrets(name, 'encrypted').filter((sealed) => unseal(sealed, cipher) === undefined)
  }

  #keepSealed(name: string, [payload, ...others]: readonly string[]) {
    const more = others.length > 0 && { others: others.slice(0, mostOtherKeyrings) }
    if (payload) this.#file.write(secretKey(name), { v: 1, mode: 'encrypted', payload, ...more })
    else this.#file.remove(secretKey(name))
  }

  /** Earlier versions could store a secret as it is. */
  #sealPlainSecret(name: string, secret: string, cipher?: SecretCipher): string {
    if (cipher?.isEncryptionAvailable()) attempt('seal-secret', () => this.setSecret(name, secret, cipher))
    return secret
  }

  /** Earlier versions kept the folders in a file of their own. */
  #importOlderState() {
    const file = path.join(path.dirname(this.dbPath), 'desktop-state.json')
    if (!existsSync(file)) return
    attempt('import-older-state', () => {
      const older = recordOf(JSON.parse(readFileSync(file, 'utf8')))
      const cwd = textOf(older?.cwd)
      const recent = listOf(older?.recentCwds, textOf)
      if (cwd) this.#file.write('workspace.cwd', cwd)
      this.#file.rememberFolders(cwd ? [...new Set([cwd, ...recent])] : recent)
    })
  }

  #read(key: string): unknown {
    return attempt(`read ${key}`, () => this.#file.read(key))
  }

  #write(key: string, value: unknown): boolean {
    const isWritten = attempt(`write ${key}`, () => {
      this.#file.write(key, value)
      return true
    })
    return isWritten ?? false
  }
}

/** Nothing if another keyring has sealed it. */
const unseal = (sealed: string, cipher: SecretCipher): string | undefined =>
  attempt('decrypt-secret', () => cipher.decryptString(Buffer.from(sealed, 'base64')))

const secretKey = (name: string) => `secret.${name.trim()}`

const homeFolder = () => resolveDirectory(homedir()) ?? process.cwd()

function report(error: unknown, context: string) {
  logNonFatalError('desktop/storage', error, context)
}

function attempt<Result>(context: string, action: () => Result): Result | undefined {
  try {
    return action()
  } catch (error) {
    report(error, context)
  }
}

/*
 * Opens stores on SQLite files below a temporary folder and checks what they give back, often
 * after `reopen` has closed and opened the same path. Broken or older content is put in from
 * outside: `putRow` writes to the `kv` table over a second connection, and other tests lay files
 * beside the database. Each store has a numbered folder of its own, so the tests share no stored
 * data.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, describe, expect, test, vi } from 'vitest'
import { type DesktopStore, openDesktopStore, type SecretCipher } from './desktop-store.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-store-'))
afterAll(() => rmSync(root, { recursive: true }))

let count = 0
/**
 * Only names a path. The folder doesn't exist yet, so a test that lays a file there makes it
 * first; otherwise `openDesktopStore` has to.
 */
const newFile = () => path.join(root, String(++count), 'desktop.db')

function newFolders(...names: string[]): string[] {
  // Every folder gets a numbered parent of its own, so equal names in different tests don't meet.
  const folders = names.map((name) => path.join(root, String(++count), name))
  for (const folder of folders) mkdirSync(folder, { recursive: true })
  return folders
}

/** Writes a row as an earlier version or a fault may have left it. */
function putRow(file: string, key: string, value: string) {
  // Needs the `kv` table, so a store must have opened the file before.
  const database = new DatabaseSync(file)
  database.prepare('INSERT OR REPLACE INTO kv VALUES (?, ?, 0)').run(key, value)
  database.close()
}

function reopen(store: DesktopStore) {
  store.close()
  return openDesktopStore(store.dbPath)
}

test('keeps everything over a restart, for its owner alone', () => {
  const store = openDesktopStore(newFile())
  const theme = { id: 'darklit', isDark: true, backgroundColor: '#000000', symbolColor: '#f5f5f7' }
  const placement = { x: 5, y: 6, width: 800, height: 600, isMaximized: false }
  expect([store.getThemeSnapshot(), store.getWindowState()]).toEqual([null, null])
  store.saveThemeSnapshot(theme)
  store.saveWindowState(placement)
  store.savePrefs({ fontSize: 15 })
  // Looks at every file in the folder while the store is open, so also at what SQLite keeps beside
  // the database. The mask cuts off the file type: 0o100600 becomes 0o600.
  const modes = readdirSync(path.dirname(store.dbPath)).map((name) => {
    return statSync(path.join(store.dbPath, '..', name)).mode & 0o777
  })
  expect(new Set(modes)).toEqual(new Set([0o600]))

  const next = reopen(store)
  expect([next.getThemeSnapshot(), next.getWindowState()]).toEqual([theme, placement])
  expect(next.getPrefs().fontSize).toBe(15)
})

test('agents ask before they act until a folder was opened, or as the person has chosen', () => {
  const asks = (store: DesktopStore) => store.getPrefs().interactiveApprovals
  const [folder = ''] = newFolders('a')
  const store = openDesktopStore(newFile())
  // Saves another setting, which must not count as a choice about approvals: the answer still
  // changes once a folder is saved.
  store.savePrefs({ fontSize: 15 })
  expect(asks(store)).toBe(true)
  store.saveWorkspaceState(folder, [])
  // Items are evaluated from left to right, so the store is asked before `reopen` closes it.
  expect([asks(store), asks(reopen(store))]).toEqual([false, false])

  const chosen = openDesktopStore(newFile())
  chosen.savePrefs({ interactiveApprovals: true })
  chosen.saveWorkspaceState(folder, [])
  expect(asks(reopen(chosen))).toBe(true)
})

test('a placement is only used when it has a size', () => {
  const store = openDesktopStore(newFile())
  // Numbers written as text are taken, "800" as 800, while an `x` without a `y` is left out and
  // `isMaximized` becomes false.
  putRow(store.dbPath, 'window.state', '{"x":"1","width":"800","height":600}')
  expect(store.getWindowState()).toEqual({ width: 800, height: 600, isMaximized: false })
  putRow(store.dbPath, 'window.state', '{"width":0,"height":600}')
  expect(store.getWindowState()).toBeNull()
})

describe('settings that can not be read', () => {
  test('are those of the last time, and a change goes on from them', () => {
    const store = openDesktopStore(newFile())
    store.savePrefs({ fontSize: 15 })
    // Cut off in the middle, as JSON it can't be parsed. The open store must still answer 15 and
    // merge the next change into that, not into the defaults.
    putRow(store.dbPath, 'desktop.prefs', '{"fontSi')
    expect(store.getPrefs().fontSize).toBe(15)
    store.savePrefs({ panelOpen: true })
    expect(reopen(store).getPrefs()).toMatchObject({ fontSize: 15, panelOpen: true })
  })

  test('are kept beside the new ones after a restart', () => {
    const store = openDesktopStore(newFile())
    putRow(store.dbPath, 'desktop.prefs', '{"fontSi')
    store.savePrefs({ panelOpen: true })
    const database = new DatabaseSync(store.dbPath)
    // The broken text has to survive word for word under a key of its own, since saving replaces
    // the regular row.
    const kept = database.prepare('SELECT value FROM kv WHERE key = ?').get('desktop.prefs.unreadable')
    database.close()
    expect(kept).toEqual({ value: '{"fontSi' })
  })

  test('a damaged database is put aside, so that the program starts', () => {
    const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
    const file = newFile()
    mkdirSync(path.dirname(file))
    // 1200 characters without SQLite's header. An empty file wouldn't do, as SQLite takes that for
    // a new database.
    writeFileSync(file, 'no database '.repeat(100))
    openDesktopStore(file).savePrefs({ fontSize: 15 })
    expect(readdirSync(path.dirname(file))).toContainEqual(expect.stringMatching(/^desktop\.db\.damaged-\d+$/))
    expect(complaint).toHaveBeenCalledOnce()
    complaint.mockRestore()
  })
})

describe('folders', () => {
  test('the list holds the newest eight that exist, each once', () => {
    const store = openDesktopStore(newFile())
    expect(store.getWorkspaceState()).toEqual({ cwd: homedir(), recentCwds: [homedir()] })

    const [current = '', ...others] = newFolders(...'abcdefghij')
    // Ten folders exist, `a` to `j`. `a` is given twice and counts once, the missing path is
    // dropped, and eight remain: `a` to `h`.
    const listed = store.saveWorkspaceState(current, [current, '/no/such/folder', ...others])
    expect(listed).toEqual([current, ...others.slice(0, 7)])
    // Without `b` seven are left, `a` and `c` to `h`. `i` doesn't move up, because it was cut off
    // when the list was saved.
    rmSync(others[0]!, { recursive: true })
    expect(reopen(store).getWorkspaceState().recentCwds).toEqual([current, ...others.slice(1, 7)])
  })

  test('are taken over from the file of an earlier version', () => {
    const file = newFile()
    const [cwd = '', first = '', last = ''] = newFolders('cwd', 'first', 'last')
    mkdirSync(path.dirname(file))
    // The list lacks `cwd`, which is expected at its head; the missing folder and the number 7
    // fall out.
    const older = JSON.stringify({ cwd, recentCwds: [first, '/no/such/folder', last, 7] })
    writeFileSync(path.join(file, '..', 'desktop-state.json'), older)
    expect(openDesktopStore(file).getWorkspaceState()).toEqual({ cwd, recentCwds: [cwd, first, last] })
  })
})

describe('secrets', () => {
  // Reversing makes the sealed bytes differ from the text. `reverse` works in place, so decrypting
  // copies the bytes first. Both functions work even when the keyring is unavailable, so a refusal
  // must come from asking `isEncryptionAvailable`.
  const cipherFor = (isAvailable: boolean): SecretCipher => ({
    isEncryptionAvailable: () => isAvailable,
    encryptString: (text) => Buffer.from(text).reverse(),
    decryptString: (bytes) => Buffer.from(bytes).reverse().toString(),
  })
  const [open, locked] = [cipherFor(true), cipherFor(false)]

  test('are only kept sealed, and only read with the keyring', () => {
    const store = openDesktopStore(newFile())
    expect(() => store.setSecret('token', 'abc', locked)).toThrow(/^Desktop secret encryption unavailable: /)
    expect(store.getSecret('token', open)).toBeNull()

    store.setSecret('token', 'abc', open)
    // A refused write must leave the earlier value, which is read next, under a name with spaces
    // around it.
    expect(() => store.setSecret('token', 'new', locked)).toThrow()
    expect([store.getSecret(' token ', open), store.getSecret('token', locked)]).toEqual(['abc', null])
    store.deleteSecret('token')
    expect(store.getSecret('token', open)).toBeNull()
  })

  test('of one name belong each to its keyring', () => {
    const keyring = (mark: string): SecretCipher => ({
      isEncryptionAvailable: () => true,
      encryptString: (text) => Buffer.from(mark + text),
      decryptString(bytes) {
        // Another keyring's bytes make it throw, which `getSecret` has to turn into null.
        if (!bytes.toString().startsWith(mark)) throw new Error('Another keyring has sealed it.')
        return bytes.toString().slice(mark.length)
      },
    })
    const [source, installed] = [keyring('a'), keyring('b')]
    const store = openDesktopStore(newFile())
    store.setSecret('token', 'first', source)
    expect(store.getSecret('token', installed)).toBeNull()
    // Saved twice, so that the second value replaces this keyring's own entry and not the one
    // sealed by `source`.
    for (const secret of ['second', 'third']) store.setSecret('token', secret, installed)
    expect([store.getSecret('token', source), store.getSecret('token', installed)]).toEqual(['first', 'third'])
    store.deleteSecret('token', installed)
    expect([store.getSecret('token', source), store.getSecret('token', installed)]).toEqual(['first', null])
    // A keyring that can't be used has no entry of its own to pick, and here the one sealed by
    // `source` must go.
    store.deleteSecret('token', locked)
    expect(store.getSecret('token', source)).toBeNull()
  })

  test('that an earlier version kept as they are get sealed when they are read', () => {
    const store = openDesktopStore(newFile())
    putRow(store.dbPath, 'secret.old', JSON.stringify({ v: 1, mode: 'plain', payload: btoa('abc') }))
    expect([store.getSecret('old', locked), store.getSecret('old')]).toEqual(['abc', 'abc'])
    // The order matters: the reads before, without a usable keyring, leave the row plain, while
    // this one seals it, so the locked keyring gets null afterwards.
    expect(store.getSecret('old', open)).toBe('abc')
    expect(store.getSecret('old', locked)).toBeNull()
  })

  test('that can not be written fail', () => {
    const store = openDesktopStore(newFile())
    // A closed store serves as a disk that refuses. For a secret the failure is thrown; a setting,
    // in the test below, is kept in memory and only `arePrefsKept` tells.
    store.close()
    expect(() => store.setSecret('token', 'abc', open)).toThrow()
  })
})

test('a setting that the disk does not take holds, and is known to be lost', () => {
  const store = openDesktopStore(newFile())
  store.savePrefs({ fontSize: 15 })
  expect(store.arePrefsKept).toBe(true)
  store.close()
  expect(store.savePrefs({ fontSize: 16 }).fontSize).toBe(16)
  expect(store.arePrefsKept).toBe(false)
})

test('in memory nothing touches the disk', () => {
  const store = openDesktopStore(':memory:')
  expect(store.savePrefs({ fontSize: 15 })).toEqual(store.getPrefs())
  // Taken as a path, the name would have left a file in the working directory.
  expect(existsSync(':memory:')).toBe(false)
})

import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { hearFrom, isSilent, resolveDirectory, workingFolder } from './resolve-directory.ts'

const drive = vi.hoisted(() => ({ asked: [] as string[], answers: Promise.resolve() }))

/** As a network drive does: nothing is answered until it is back. */
vi.mock('node:fs/promises', async (actual) => ({
  ...(await actual<typeof import('node:fs/promises')>()),
  async stat(folder: string) {
    drive.asked.push(folder)
    await drive.answers
  },
}))

const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'drive-')))
const [shop, blog, inner] = ['shop', 'blog', 'shop/src'].map((name) => path.join(root, name)) as [
  string,
  string,
  string,
]
for (const folder of [shop, blog, inner]) mkdirSync(folder)
afterAll(() => rmSync(root, { recursive: true }))
beforeEach(() => {
  drive.asked = []
})

test('a folder that does not answer in time is away until it does', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const back = Promise.withResolvers<void>()
  drive.answers = back.promise
  const heard = hearFrom(shop, shop, '')
  expect(resolveDirectory(shop)).toBe(shop)
  await vi.advanceTimersByTimeAsync(3000)
  await heard
  vi.useRealTimers()
  expect([shop, inner, blog, root].map(isSilent)).toEqual([true, true, false, false])
  expect([resolveDirectory(inner), workingFolder(shop)]).toEqual([null, shop])
  vi.spyOn(process, 'cwd').mockReturnValue(inner)
  expect(isSilent('')).toBe(false) // also when the program was started there
  vi.restoreAllMocks()
  await hearFrom(shop, inner) // doesn't wait, and holds no more threads
  expect(drive.asked).toEqual([shop])

  back.resolve()
  await vi.waitFor(() => expect(resolveDirectory(inner)).toBe(inner))
})

test('one folder has one name', () => {
  const link = path.join(root, 'link')
  symlinkSync(shop, link)
  expect([link, ` ${shop}/../shop `, '~', path.join(root, 'none'), ''].map(workingFolder)).toEqual([
    ...[shop, shop, realpathSync(homedir()), path.join(root, 'none'), ''],
  ])
  expect([link, path.join(root, 'none'), import.meta.filename, ''].map(resolveDirectory)).toEqual([
    shop,
    null,
    null,
    null,
  ])
})

/*
 * Tries `replaceFile` and `restoreFile` on real files with the rights of an ordinary account. The
 * test itself runs as root, which lets it give files to several owners; each change happens in a
 * Node process of its own that first drops to the account `me`. What counts afterwards is the
 * content, and in the table's cases also the owner.
 */
import { execFile } from 'node:child_process'
import { chmod, chown, mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'

/**
 * Rejects when the process fails, with what it wrote to stderr in the message. The patterns below
 * are matched against that.
 */
const run = promisify(execFile)
const [root, me, colleague] = [0, 1234, 2345]

/** Begins as root, since an ordinary account may not be able to read the source. */
const asMe = `
  const { replaceFile, restoreFile } = await import(${JSON.stringify(join(import.meta.dirname, 'text-file.ts'))})
  process.setgroups([])
  process.setgid(${me})
  process.setuid(${me})
  const [how, path] = process.argv.slice(1)
  if (how === 'edit') replaceFile(path, 'new')
  else restoreFile(path, Buffer.from('new'), 0o644)`

/**
 * In `edit` and `undo` a number is the owner that the changed file must have, and a pattern is the
 * error when it must stay as it was. The file's group is `me` throughout, so 0o664 lets the
 * account write a colleague's file, and 0o644 doesn't.
 */
const changes = [
  { title: 'may be written', owner: colleague, mode: 0o664, folder: root, edit: colleague, undo: colleague },
  { title: "is somebody else's", owner: colleague, mode: 0o644, folder: me, edit: /somebody else's/, undo: me },
  { title: "lies in root's folder", owner: me, mode: 0o600, folder: root, edit: me, undo: me },
  { title: "is root's in one's own folder", owner: root, mode: 0o644, folder: me, edit: me, undo: me },
  {
    title: 'can in no way be changed',
    owner: root,
    mode: 0o644,
    folder: root,
    edit: /somebody else's/,
    undo: /EACCES/,
  },
]

test.skipIf(process.getuid?.() !== root)(
  'an ordinary account changes what it may, and leaves it to its owner',
  async () => {
    // Only root may enter this folder. So the process starts in `cwd` while it is still root, and
    // is given the bare name "plan.md".
    const home = await mkdtemp(join(tmpdir(), 'text-file-'))
    onTestFinished(() => rm(home, { recursive: true }))
    for (const { title, owner, mode, folder, ...ends } of changes) {
      for (const how of ['edit', 'undo'] as const) {
        const cwd = join(home, `${title} ${how}`)
        const file = join(cwd, 'plan.md')
        await mkdir(cwd)
        // Longer than "new", so a rest left behind by writing over it would show.
        await writeFile(file, 'A long text')
        await chmod(file, mode)
        await chown(file, owner, me)
        await chown(cwd, folder, folder)

        const end = ends[how]
        // With `-e` no script stands among the arguments: `how` and the path follow right after
        // the program.
        const changed = run(process.execPath, ['--input-type=module', '-e', asMe, how, 'plan.md'], { cwd })
        if (typeof end === 'number') await changed
        else await expect(changed, `${title}: ${how}`).rejects.toThrow(end)
        const isChanged = typeof end === 'number'
        expect(await readFile(file, 'utf8'), `${title}: ${how}`).toBe(isChanged ? 'new' : 'A long text')
        expect((await stat(file)).uid, `${title}: ${how}`).toBe(isChanged ? end : owner)
      }
    }
  },
)

test.skipIf(process.getuid?.() !== root)('nothing is written through a link that cannot be replaced', async () => {
  const cwd = await mkdtemp(join(tmpdir(), 'text-file-'))
  onTestFinished(() => rm(cwd, { recursive: true }))
  // `mkdtemp` lets only the owner in. Without this even looking up the link would end in EACCES,
  // and the test would pass for the wrong reason.
  await chmod(cwd, 0o755)
  await writeFile(join(cwd, 'mine'), 'old')
  // The account may write the target, but not replace the link in root's folder. Writing through
  // the link would therefore succeed, which the last line rules out.
  await chown(join(cwd, 'mine'), me, me)
  await symlink('mine', join(cwd, 'plan.md'))
  const changed = run(process.execPath, ['--input-type=module', '-e', asMe, 'undo', 'plan.md'], { cwd })
  await expect(changed).rejects.toThrow('EACCES')
  expect(await readFile(join(cwd, 'mine'), 'utf8')).toBe('old')
})

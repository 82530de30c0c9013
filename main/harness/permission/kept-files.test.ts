import { mkdir, mkdtemp, realpath, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { effectsOfCommand } from '../../exec/effects/effects-of-command.ts'
import { placesHere } from '../../exec/effects/places.ts'
import { filesToKeep } from './kept-files.ts'

async function startKeeping(files: readonly string[]) {
  const cwd = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-kept-')))
  onTestFinished(() => rm(cwd, { recursive: true }))
  for (const name of files) {
    await mkdir(path.dirname(path.join(cwd, name)), { recursive: true })
    await writeFile(path.join(cwd, name), name)
  }
  /** The files that are kept before such a line runs. Behind an `!` others would be lost. */
  const keep = async (line: string) => {
    const places = placesHere([cwd], [])
    const { isWhole, paths } = await filesToKeep(effectsOfCommand(line, cwd, places), cwd, places)
    return [...(isWhole ? [] : ['!']), ...paths.map((file) => path.relative(cwd, file)).toSorted()].join(' ')
  }
  return { cwd, keep }
}

test('what a line names and changes is kept before it starts', async () => {
  const files = [
    'draft',
    'notes',
    '.env',
    'src/a.ts',
    'src/b.ts',
    'src/inner/c.rtf',
    'src/log',
    'src/a.log',
    'dist/a.js',
  ]
  const { cwd, keep } = await startKeeping([...files, 'old/.git/config', 'old/a', 'study.db', 'live.db', 'live.db-wal'])
  await symlink('draft', path.join(cwd, 'link'))
  const expected = {
    'echo short > draft': 'draft',
    'echo more >> link; cat notes': 'draft',
    'npm test > new 2>&1': 'new',
    'cp notes draft': 'draft',
    'cp notes src': 'src/notes',
    "sed -i s/a/b/ draft 'src/a.ts'": 'draft src/a.ts',
    'rm -r src dist .env': '.env src/a.ts src/b.ts src/inner/c.rtf src/log',
    'find . -name "*.rtf" -delete': 'src/inner/c.rtf',
    'for f in draft notes src/a.ts; do rm "$f"; done': 'draft notes src/a.ts',
    'git restore draft': 'draft',
    // What a new place has got may be the only copy.
    'mv draft new': 'draft',
    'mv draft notes': 'draft notes',
    'mv draft src': 'draft',
    // Code.
    "python3 - <<'END'\np = 'draft'\ntext = open(p).read()\nopen(p, 'w').write(text)\nEND": 'draft',
    "python3 -c \"import os; os.remove('draft'); print(open('notes').read())\"": 'draft',
    "node -e \"fs.writeFileSync('a.md', fs.readFileSync('notes'))\"": 'a.md',
    "python3 -c \"t = pd.read_csv('notes'); t.to_csv('src/a.log')\"": 'src/a.log',
    "python3 - <<'END'\nfor f in Path('src').rglob('*.rtf'):\n    f.write_text('')\nEND": 'src/inner/c.rtf',
    "python3 - <<'END'\nhere = 'src'\nfor f in ['a.ts', 'b.ts']:\n    os.remove(os.path.join(here, f))\nEND":
      'a.ts b.ts src/a.ts src/b.ts',
    "python3 -c \"sqlite3.connect('study.db').execute('drop table a')\"": 'study.db',
    "python3 -c \"source = 'notes'; t = pd.read_csv(source); t.to_csv('src/a.log')\"": 'src/a.log',
    'node -e "const d = \'src\'; for (const f of fs.readdirSync(d)) fs.rmSync(path.join(d, f))"':
      'src/a.ts src/b.ts src/inner/c.rtf src/log',
    "python3 -c \"for a, b, files in os.walk('src'): [open(a + '/' + f, 'w') for f in files]\"":
      'src/a.log src/a.ts src/b.ts src/inner/c.rtf src/log',
    "node -e \"for (const f of fs.readdirSync('dist')) fs.writeFileSync('dist/' + f, '')\"": 'dist/a.js',
    'mogrify -resize 9x src/*.log': '9x src/a.log',
    "patch -p1 <<'END'\n--- a/src/a.ts\n+++ b/src/a.ts\n@@ -1 +1 @@\nEND": 'src/a.ts',
    // Names that another command finds.
    "find . -name '*.rtf' | grep -v old | xargs sed -i s/a/b/": 'src/inner/c.rtf',
    'for f in $(grep -rl a src --include="*.ts"); do sed -i s/a/b/ "$f"; done': 'src/a.ts src/b.ts',
    'for d in $(find . -name inner); do rm "$d"/*; done': '!',
    'for f in $(cat notes); do rm "$f"; done': '!',
    'cat src/* > all; rm $(cat notes)': '! all',
    // What would come back broken, or not at all.
    'rm link': '!',
    'rm -r old': '!',
    'sqlite3 live.db "drop table a"': '!',
    'git reset --hard': '!',
    'rm .git/index.lock': '',
  }
  const found = await Promise.all(Object.keys(expected).map(async (line) => [line, await keep(line)]))
  expect(Object.fromEntries(found)).toEqual(expected)
})

test('a large file is only named, and not moved onto another', async () => {
  const { cwd, keep } = await startKeeping(['large', 'draft'])
  await truncate(path.join(cwd, 'large'), 11_000_000)
  const lines = ['rm large', '> large', 'echo more >> large', 'mv large new', 'mv large draft']
  expect(await Promise.all(lines.map(keep))).toEqual(['! large', '! large', 'large', 'large', '! large'])
})

/*
 * Checks which effects are found in Python and JavaScript that a command line hands to an
 * interpreter. Each piece of code is wrapped in such a line and judged as a whole command, then
 * reduced to the effects that reach beyond the project. The table groups the pieces by the text
 * that must remain.
 */
import { expect, test } from 'vitest'
import { effectsOfCommand } from './effects-of-command.ts'
import { placesElsewhere } from './places.ts'

/**
 * The lines are judged in the same folder, so `../b` lies outside the project and `a` within it.
 */
const places = placesElsewhere(['/work/app'])
/**
 * These are dropped, so an empty expectation means nothing worse than these, not that there is no
 * effect.
 */
const harmless = ['looks', 'changes', 'deletes']
/** What code does beyond the project. */
const judged = (code: string) => {
  // Only code that begins with `const` goes to node, so a new JavaScript case must begin so. The
  // quotes around `END` keep the shell from expanding `$` and backticks, as in
  // `prisma.$executeRaw`.
  const line = `${code.startsWith('const') ? 'node' : 'python3'} - <<'END'\n${code}\nEND`
  const effects = effectsOfCommand(line, '/work/app', places).map(({ effect }) => effect)
  // Two kinds would be joined by a comma, so a piece fails if it has a further effect besides the
  // expected one.
  return [...new Set(effects)].filter((effect) => !harmless.includes(effect)).join()
}

// The last row holds near twins of earlier pieces: `urlopen` without data, `SMTP` at `localhost`,
// `/etc/hosts` as source instead of target. A pattern that is too wide fails there.
test.each<[string, string[]]>([
  [
    'leaves',
    [
      "command = 'git push'\nsubprocess.run(command, shell=True)",
      "const a = ['push']; spawn('git', a, { stdio: 'inherit' })",
      "urllib.request.urlopen('https://a.test', data=b)",
      "urllib.request.Request('https://a.test', b)",
      "smtplib.SMTP('smtp.a.test').send_message(a)",
      "ftplib.FTP('a.test').storbinary('STOR a', b)",
      "psycopg2.connect(host='a.test').execute('update a set b = 1')",
      "const a = new Pool({ host: 'a.test' }); a.query('delete from b where c')",
      "const a = axios({ method: 'post', url: 'https://a.test' })",
      "session.delete('https://a.test')",
      "const a = https.request({ hostname: 'a.test', method: 'POST' })",
      "import subprocess as sp\nsp.run(['git', 'push'])",
    ],
  ],
  [
    'loses',
    [
      'const a = await prisma.$executeRaw`truncate a`',
      "const a = knex.raw('drop table a')",
      'const a = client.flushAll()',
      'const a = db.sync({ force: true })',
      "MongoClient().drop_database('a')",
    ],
  ],
  [
    'changesOutside',
    [
      "parts = ['rm', '-rf', '../other']\nsubprocess.run(parts)",
      "subprocess.run(['rm', 'a'], cwd='..')",
      "const a = rimraf('../b')",
      "shutil.copy('a', '/etc/hosts')",
      "os.rename('a', '../b')",
      "shutil.move(src='../a', dst='b')",
      "joblib.dump(a, '../b')",
      "list(map(os.remove, glob.glob('../a/*')))",
      "const a = fs.readdirSync('..').map((b) => '../' + b); a.forEach(fs.unlinkSync)",
      "for a in Path('..').iterdir():\n  a.unlink()",
      "with open('../a', 'w') as b:\n  b.write('c')",
    ],
  ],
  // Where a name comes from outside, it may be any.
  ['unclear', ["for a in json.load(sys.stdin):\n  os.remove(a['b'])", 'os.system(input())']],
  [
    '',
    [
      "shutil.copy('/etc/hosts', 'a')",
      "a = json.loads(Path('a').read_text())\na['b'] = '/etc/hosts'\nPath('a').write_text(json.dumps(a))",
      "subprocess.run(['convert', a, f'{a}.png'])",
      "urllib.request.urlopen('https://a.test')",
      "const a = await fetch(new Request('https://a.test', { headers }))",
      "smtplib.SMTP('localhost').send_message(a)",
      "requests.post('http://localhost/a', json={'b': 'https://a.test'})",
      "Path('a').write_text('drop table a')",
      "psycopg2.connect('host=a.test').execute('select 1')",
      "json.dump({'path': '/etc/hosts', 'dst': '/etc/hosts'}, a)",
      "shutil.copy(dst='a', src='/etc/hosts')",
      "const a = save(JSON.stringify({ path: '/etc/hosts' }), 'b')",
      "const a = { b: 'git push' }; fs.writeFileSync('a', JSON.stringify(a))",
    ],
  ],
])('code that does this: "%s"', (expected, codes) => {
  // Each result is paired with its code, so a failure shows which piece of the row was misjudged.
  expect(codes.map((code) => [code, judged(code)])).toEqual(codes.map((code) => [code, expected]))
})

/*
 * Real files are laid out in a temporary folder, shell lines are judged against it, and what the
 * judgements say is compared with what is expected. Each test begins with `startProject`, whose
 * `judge` hands a line to `effectsOfCommand` with that folder as the place where it runs. The
 * tests then read `effect`, `endangers`, `isSparing` or `discards` from the effects that come
 * back. The long table judges all its lines in one project, so its expectations hold only while
 * judging leaves the files as they are.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { effectsOfCommand } from './effects-of-command.ts'
import { placesHere } from './places.ts'

function startProject(files: readonly string[]) {
  // The folder for temporary files may itself lie behind a link, as on macOS. `endangers` holds
  // followed paths, so with an unfollowed `cwd` the relative names and the comparisons with
  // `${cwd}/…` would not match.
  const cwd = placesHere([], []).follow(mkdtempSync(path.join(tmpdir(), 'vantrel-folder-')))
  // Registered before any file is written, so the folder also goes when writing one of them fails.
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  for (const file of files) {
    // `writeFileSync` makes no folders. With `recursive`, one that is already there is no error:
    // for `a.txt` it is `cwd` itself, for a second file in `old` it is `old`.
    mkdirSync(path.dirname(path.join(cwd, file)), { recursive: true })
    writeFileSync(path.join(cwd, file), '')
  }
  return { cwd, judge: (line: string) => effectsOfCommand(line, cwd, placesHere([cwd], [])) }
}

test('what a line takes away is named, also where only the shell knows the name', () => {
  const { cwd, judge } = startProject(['a.txt', 'b.txt', 'a.pdf', 'c.pdf', 'data/x', 'old/a.txt'])
  // Puts what a line endangers into one text, in the order of first mention and each name once:
  // `rm -r old; mv data old; rm -r old` gives `old data`. The order in the table therefore
  // matters. Effects marked `isSparing`, which `changing` gives for merely adding to a place, are
  // left out.
  const taken = (line: string) => {
    const names = judge(line).flatMap(({ endangers = [], isSparing }) => (isSparing ? [] : endangers))
    // For `cwd` itself `path.relative` gives an empty text, which would look like nothing taken,
    // so it becomes `.`.
    return [...new Set(names.map((name) => slashed(path.relative(cwd, name)) || '.'))].join(' ')
  }
  const expected = {
    'f=$(ls data | head -1); rm "data/$f"': 'data data/*',
    'for i in $(seq 3); do rm "data/$i.iso"; done': '',
    'for i in $(seq 3); do rm "$i.txt"; done': '*.txt',
    'O=$(ls | grep x); rm -r "./$O"/*': '* */*',
    'rm "$(ls | head -1)" "$PWD/$(ls | head -1)"': '*',
    // It could be all of the project, but hardly is.
    'rm "$(npm pack | tail -1)"': '',
    'f=$(find data -name "x*" | head -1); rm "$f"': 'data/**/x*',
    'ls data | grep x | xargs -I% rm data/%': 'data data/*',
    "md5sum data/* | sort | awk '{print $2}' | xargs rm": 'data/*',
    "find data -name 'y*' | sed 's/y/x/' | xargs rm": 'data/**/*',
    'a=(data/x old/*); rm "${a[@]}"': 'data/x old/*',
    'for f in *.txt; do rm "${f/txt/pdf}" "${f%.*}.pdf"; done': '*.pdf',
    // What is to go may stand behind the star.
    'for f in *copy*; do mv "$f" "${f/ copy/}"; done': '*',
    'for f in old/Copy*.txt; do mv "$f" "${f/Copy of /}"; done': 'old/*.txt',
    'for f in *"("*")"*; do mv "$f" "${f/ (1)/}"; done': '*',
    'for f in a*; do mv "$f" "${f// /_}"; done': 'a*',
    'for f in *.pdf; do mv "$f" "${f%%_*}.txt"; done': '*.txt',
    'for f in *.pdf; do cp "$f" "${f##*/}.txt"; done': '*.pdf.txt',
    'for f in old/*.txt; do cp "$f" "${f#*_}"; done': '*.txt',
    'for f in a-*.txt; do cp "$f" "${f%-*}.txt"; done': 'a*.txt',
    'for f in a*.txt; do cp "$f" "${f%%[0-9]*}.txt"; done': 'a*.txt',
    'for f in *_[0-9].txt; do mv "$f" "${f%_[0-9].txt}.txt"; done': '*.txt',
    // Where files are sorted into folders, only one of the same name can be in the way.
    'for f in *.txt; do d="${f%%_*}"; mkdir -p "$d"; mv "$f" "$d"; mv "$f" "$d/$f"; done': 'old/a.txt',
    'for f in *.txt; do rm -r "${f%%_*}"; done': '*',
    'for f in */*/*; do cp a.txt "${f%/*}/b.txt"; done': '*/*/b.txt',
    'for d in {old,data}; do cp b.txt "$d/a.txt"; done': 'old/a.txt data/a.txt',
    'for f in {a,b}.{txt,pdf}; do cp data/x "$f"; done': 'a.txt a.pdf b.txt b.pdf',
    'for f in *.TXT; do rm "${f,,}"; done': '*.txt',
    'while read -r f; do rm "$f"; done < <(find old -name "a*")': 'old/**/a*',
    'parallel rm {.}.pdf ::: a.txt c.txt': 'a.pdf c.pdf',
    'rm data/{1..3}.iso': 'data/{1,2,3}.iso',
    "rm $(find . -name '*.wav')": '**/*.wav',
    'find . -type d -empty -delete': '',
    'mv b.{txt,pdf}; cp a.txt{,.bak}': 'b.pdf a.txt.bak',
    'cp "$(ls | head -1)" b.txt': 'b.txt',
    'cp -t old a.txt old; mv -t old b.txt': 'old/a.txt old/b.txt',
    'cp -n a.txt b.txt': '',
    // The new name may be that of any file there.
    'while read -r a b; do mv "data/$a" "data/$b"; done < list': 'data/*',
    'while read -r a b; do mv -n "data/$a" "data/$b"; cp "data/$a" "old/$b/"; done < list': '',
    "find . -name '~$*' | xargs rm": '**/~?*',
    'rm -r old; mv data old; rm -r old': 'old data',
    // Perhaps nobody has gone there.
    '[ -d none ] && cd old; rm a.txt; rm x': 'old/a.txt a.txt old/x',
    'if [ -d none ]; then cd old; else cd data; fi; rm a.txt x': 'data/a.txt a.txt old/a.txt data/x',
    "[ -d none ] && cd old; rm $(find . -name '*.txt')": 'old/**/*.txt **/*.txt',
    '(ls none && cd old); rm a.txt': 'a.txt',
    'if ls; then cd data; else (cd old; rm a.txt); fi': 'old/a.txt',
    'if ls; then eval "cd data"; else rm a.txt; fi': 'a.txt',
    'case $1 in a) cd data;; *) cd old; rm a.txt;; esac': 'old/a.txt',
    'cd none || cd old; rm a.txt': 'old/a.txt a.txt',
    'cd none && ls; rm a.txt': 'none/a.txt a.txt',
    'cd none; echo > new; rm new2': 'none/new new none/new2',
    "cd none; find old -name '*.txt' -delete": 'none/old/**/*.txt old/**/*.txt',
    // Nothing has made the folder, or something has removed it.
    'echo > new.txt; cd new; rm a.txt': 'new.txt new/a.txt a.txt',
    'cp a.txt new; cd new; cd new; rm b.txt': 'new new/new/b.txt b.txt',
    'rm -r old; cd old; rm b.txt': 'old old/b.txt b.txt',
    'rm -r old; make; cd old; rm b.txt': 'old old/b.txt',
    'mkdir -p {new,c}/d; cd new; rm a.txt': 'new/a.txt',
    'git clone a.test/new; cd new; rm a.txt': 'new/a.txt',
    'ls new && cd new && rm a.txt': 'new/a.txt',
    // From where the line was, as the first one fails.
    'cd old; (cd none; cd ../data || exit 1; rm x)': 'data/x',
    'cd old || { echo none; exit 1; }; rm a.txt': 'old/a.txt',
    'ls && cd old || true; rm a.txt b.txt': 'old/a.txt a.txt old/b.txt b.txt',
    'for f in a b; do rm $f.txt; done; cd old': 'a.txt b.txt',
    'for d in old data; do for f in x a.txt; do rm $d/$f; done; done': 'old/x data/x old/a.txt data/a.txt',
    'cd old && sleep 1 & rm b.txt': 'b.txt',
    '(for i in 1 2; do ls; done); cd old; rm a.txt': 'old/a.txt',
    'cd */; rm a.txt': '*/a.txt a.txt',
    'for d in o*; do cp b.txt a.txt $d; done': 'o* o*/b.txt o*/a.txt',
    "find data -name '*.txt' -exec cp {} old ';'": 'old/*.txt',
    'f="a b.txt"; rm "$f"; g() { rm "$@"; }; g "c d" x': 'a b.txt c d x',
    'f="data/x b.txt"; rm $f': 'data/x b.txt',
    'sort -uo a.txt b.txt; sort -t o -uob.txt a.txt': 'a.txt b.txt',
    'for d in old data; do (cd $d && rm x); done': 'old/x data/x',
    'cd "$(dirname old/a.txt)"; rm a.txt': 'a.txt old/a.txt',
    'pdfunite a.pdf b.pdf c.pdf; qpdf --check a.pdf': 'c.pdf',
    'gs -o a.pdf c.pdf; go build -o c.pdf': 'a.pdf',
    'exiftool a.pdf; exiftool -overwrite_original -a=b c.pdf; mogrify -path old a.pdf': 'c.pdf',
    'fdupes -r .; fdupes -rdN data; rdfind -deleteduplicates true old': 'data old',
    'docker run -v "$PWD":/app alpine rm -r /app/data /data': 'data',
  }
  // Comparing the whole table at once shows each line that differs, with its names, instead of
  // stopping at the first.
  expect(Object.fromEntries(Object.keys(expected).map((line) => [line, taken(line)]))).toEqual(expected)
})

// The loop runs over `*.txt`, which here is `a.txt` alone. If the unknown folder turns out to be
// `old`, `old/a.txt` is overwritten, but `old/b.txt` is not, as no file of that name arrives.
test('in folders that only the shell will know, files are kept that are called like those that come there', () => {
  const { cwd, judge } = startProject(['a.txt', 'old/a.txt', 'old/b.txt'])
  // In the template strings `\${` keeps the braces for the shell. The three goals are a folder
  // with a slash behind it, the same with the name repeated, and a folder named by the output of a
  // command.
  for (const line of [`mv "$f" "\${f%%_*}/"`, `mv "$f" "\${f%%_*}/$f"`, 'cp "$f" "$(date -r "$f" +%Y)"']) {
    const effects = judge(`for f in *.txt; do ${line}; done`)
    const named = new Set(effects.flatMap(({ endangers = [] }) => endangers))
    // Only names under `old` are compared. The exact list also proves that `old/b.txt` is left
    // out.
    expect([...named].filter((file) => file.startsWith(`${cwd}/old`))).toEqual([`${cwd}/old/a.txt`])
    // What is new there, only a second look finds.
    expect(effects.some(({ effect, endangers }) => effect === 'changes' && !endangers)).toBe(true)
  }
})

test('also among thousands of folders, it is told what a loop takes from them', () => {
  const { cwd, judge } = startProject(Array.from({ length: 2001 }, (_, index) => `${index}/a`))
  const effects = judge('for d in */; do (cd "$d" && rm a); done')
  // The loop is told as one path with a star, not as 2001 paths. Other effects may stand beside
  // it, and this one may have further fields.
  expect(effects).toContainEqual(expect.objectContaining({ effect: 'deletes', endangers: [`${cwd}/*/a`] }))
})

test('a list in the line itself names its files', () => {
  const { judge } = startProject(['a.txt', 'old/a.txt'])
  // `read` splits the only line of the list at its blank, so `f` is `a.txt` and `to` is
  // `old/a.txt`.
  const effects = judge('while read -r f to; do cp "$f" "$to"; done <<E\na.txt old/a.txt\nE')
  // Were the names not taken from the list, another effect such as `unclear` would be in the set.
  expect(new Set(effects.map(({ effect }) => effect))).toEqual(new Set(['changes']))
})

test('a list in a file may name any', () => {
  const { cwd, judge } = startProject(['list'])
  // For names that could be any, `deleting` adds `discards` with the folder where the command
  // runs. Other effects of the line may lack it, so one with `cwd` is enough.
  for (const line of ['rm $(cat list)', 'sort list | xargs rm', 'git ls-files -o | xargs rm'])
    expect(
      judge(line).map(({ discards }) => discards?.folder),
      line,
    ).toContain(cwd)
})

test('of more files than can be looked up, those that are only deleted belong to their folder', () => {
  // The 1500 files can still be looked up and the 2001 can't, so both sides of the limit are
  // tried.
  const few = Array.from({ length: 1500 }, (_, index) => `few/${index}`)
  const many = Array.from({ length: 2001 }, (_, index) => `many/${index}`)
  const { judge } = startProject([...few, ...many])
  const leads = (line: string) => judge(line).some(({ effect }) => effect === 'changesOutside')
  // What writes there would follow links among them.
  const lines = ['rm few/*', 'touch few/*', 'rm many/*', "find . -name '*' -delete", 'touch many/*']
  // `filter` keeps the lines that lead outside, so the one expected entry also states that the
  // other four do not.
  expect(lines.filter(leads)).toEqual(['touch many/*'])
})

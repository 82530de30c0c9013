/*
 * Judges curl and wget by their arguments. Files they write count as replaced, and a request
 * leaves when it carries data, names a method other than GET or HEAD, or has a part that was
 * filled in. It doesn't leave if all addresses found are of this computer and no option reroutes
 * it. Letters that stand together are read up to the first that wants a value, since the rest is
 * that value.
 */
import { isFilledIn } from './fillings.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { isMadeUpAddress, isOwnAddress, type ProgramCall, valuesOf, valuesOfLetter } from './program-call.ts'

/** Options of curl that want a value, among letters that stand together. */
const valued = 'AbCcDdEeFHhKmoPQrTtUuwXxYyz'
const valuedByWget = 'aABDeiIlnoOPQtTUwX'
/**
 * Each stands in `valued` too, or `sendsByLetter` would pass over it. `X` is not here because its
 * method decides.
 */
const sendingLetters = 'dFKT'
const sendingWords =
  /^--(?:data.*|json|form.*|upload-file|post-data|post-file|body-data|body-file|url-query|config|variable|expand-.*)(?:=|$)/
const harmlessMethod = /^(?:GET|HEAD)$/i
/** Their values go to the server with every request. */
const told = ['--header', '--user-agent', '--cookie', '--user', '--referer', '--oauth2-bearer']
/** There curl writes what it tells besides. */
const noted = ['--output', '--output-dir', '--cookie-jar', '--dump-header', '--trace', '--trace-ascii', '--stderr']
/** They lead a request to another place than its address says. */
const rerouting = /^(?:-x|-K|--proxy|--preproxy|--connect-to|--resolve|--config|--input-file)/

/** What curl and wget do. */
export function requestEffects({ args, changing, name, replacing }: ProgramCall): readonly JudgedEffect[] {
  const isCurl = name === 'curl'
  const behind = (letters: string) =>
    [...letters].flatMap((letter) => valuesOfLetter(args, letter, isCurl ? valued : valuedByWget))
  const saved = isCurl
    ? [...behind('ocD'), ...valuesOf(args, ...noted)]
    : [...behind('OP'), ...valuesOf(args, '--output-document')]
  // `-` is standard output, so no file is replaced.
  const effects = [...changing(), ...saved.filter((file) => file !== '-').flatMap((file) => replacing(file))]

  const addresses = args.filter((arg) => /^\w+:\/\//.test(arg) || isOwnAddress(arg))
  // `every` is true of an empty list, so without the length a line with no address would count as
  // local.
  const isLocal = addresses.length > 0 && addresses.every(isOwnAddress) && !args.some((arg) => rerouting.test(arg))
  // In wget `-d` and `-T` mean something else, so letters count for curl only.
  const sends =
    args.some((arg, index) => sendingWords.test(arg) || (isCurl && sendsByLetter(arg, args[index + 1]))) ||
    valuesOf(args, '--request', '--method').some((method) => !harmlessMethod.test(method))
  const isMadeUp =
    args.some(isMadeUpAddress) ||
    [...behind(isCurl ? 'AHUbeu' : 'Ue'), ...valuesOf(args, ...told)].some(
      (value) => isFilledIn(value) || value.startsWith('@'),
    )
  return (sends || isMadeUp) && !isLocal ? [...effects, { effect: 'leaves' }] : effects
}

/** `-sd x`, `-XPOST`. */
function sendsByLetter(arg: string, next = ''): boolean {
  if (!/^-\w/.test(arg)) return false
  const letters = arg.slice(1)
  const index = [...letters].findIndex((letter) => valued.includes(letter))
  // `-XPOST` holds its method, `-X GET` has it in `next`. In `-od` the `o` comes first, so `d` is
  // a file name.
  if (letters[index] === 'X') return !harmlessMethod.test(letters.slice(index + 1) || next)
  return index >= 0 && sendingLetters.includes(letters[index]!)
}

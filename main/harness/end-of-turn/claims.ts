import { hasOtherLanguage } from '../core/english.ts'

/** What an agent says of its work that can be looked up. */
export interface Claims {
  readonly testsPass: boolean
  readonly committed: boolean
  readonly pushed: boolean
}

/** Somebody else's words, and code. */
const quoted = /```[\s\S]*?(?:```|(?![\s\S]))|`[^`\n]*`|"[^"\n]*"|“[^”]*”|^[^\S\n]*>.*$/gm
/** What follows isn't said to be so. */
const condition =
  /\b(?:once|when|whenever|if|after|until|unless|whether|before|as soon as|so that|make sure|ensure|verify|check|see|confirm|expect|should|would|will|can|could|may|might|must|need to|want|let me|let's|next)\b.*$/
const negation = /\b(?:not|no|never|none|cannot|without|unable|failed|hardly|few|some|most|only)\b|n't\b/

/** "I have pushed", and "Pushed" at the beginning. */
const iHave = "(?:^|\\bi(?:'ve| have)? )(?:(?:also|now|just|then|already|successfully) )*"

/** Claims that are made without an "if" and a "not". Of the rest nobody can tell whether it's meant. */
const claimed: Readonly<Record<keyof Claims, RegExp>> = {
  testsPass:
    /\b(?:tests?|test suite|checks|specs)(?: (?:are|is|have|has|all|now|still|also|again|successfully))* pass(?:es|ed|ing)?\b|(?<![\d.,])0 failed\b|\ball green\b/,
  // All of the work: who has committed "the crane" says no more than that.
  committed: new RegExp(
    `${iHave}committed(?: and pushed)?(?: all| both)?(?: of)?(?: (?:the|my|your|these|those))?(?:$| (?:it|them|everything|changes|fix(?:es)?|edits|files|work|as|with|locally|to (?:main|master|origin))\\b)`,
  ),
  pushed: new RegExp(
    `${iHave}(?:committed and )?pushed(?:$| (?:it|them|everything|to|both)\\b| .*\\b(?:commits?|changes|fix(?:es)?|branch|work)\\b)`,
  ),
}
/** Where these stand, the agent tells itself what isn't done. */
const admitted: Readonly<Record<keyof Claims, RegExp>> = {
  testsPass:
    /\b(?:still fail|not passing|(?:did|do) not pass|tests? fail|except|apart from|(?:[1-9]\d*|one|two|three|some) (?:\w+ ){0,2}fail(?:s|ed)?\b)/,
  committed: /\b(?:uncommitted|not committed|failed to commit|commit failed)|n't commit/,
  pushed:
    /\b(?:unpushed|not (?:yet )?pushed|not (?:yet )?on github|local only|local to the|failed to push|push failed)|n't push/,
}

/** Of a reply in another language nobody here can tell what it claims. */
export function claimsIn(reply: string): Claims {
  const said = reply.toLowerCase().replaceAll('’', "'").replace(quoted, ' … ')
  if (hasOtherLanguage(said)) return { testsPass: false, committed: false, pushed: false }
  const clauses = said
    .split(/(?<=[.!?;:])\s+|\n+/)
    .filter((sentence) => !sentence.trimEnd().endsWith('?'))
    .flatMap((sentence) => sentence.replace(condition, '').split(/[,;:—]|\bbut\b/))
    .map((clause) => clause.replace(/^[\s\-*•#✅✓]+|[\s.!*]+$/gu, ''))
  const claims = (kind: keyof Claims) =>
    !admitted[kind].test(said) &&
    clauses.some((clause) => {
      const found = claimed[kind].exec(clause)
      return found !== null && !negation.test(clause.slice(0, found.index))
    })
  return { testsPass: claims('testsPass'), committed: claims('committed'), pushed: claims('pushed') }
}

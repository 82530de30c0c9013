import type { Verb } from '../../exec/effects/judged-effect.ts'
import { hasOtherLanguage, isPlainEnglish } from '../core/english.ts'

/** How people order what leaves the computer or is kept for good, at the beginning of a clause. */
const orders: Readonly<Record<Verb, RegExp>> = {
  commit: /^commit\b/,
  push: /^(?:push|force[- ]?push)\b/,
  'force-push': /^(?:force[- ]?push\b|push\b.*(?:\bwith (?:--)?force\b|--force\b|\bforcefully\b))/,
  'open-pull-request':
    /^(?:open|create|make|submit|raise|send) (?:a |an |the |me a )?(?:new |draft )?(?:pull request|pr)\b/,
  publish: /^(?:publish|npm publish)\b/,
  release: /^(?:release|make release|npm run release)\b/,
  deploy: /^(?:deploy|make deploy|npm run deploy)\b/,
  upload: /^upload\b/,
}

/** They make a condition or the opposite of a sentence, or at its beginning a question. */
const doubts =
  /\b(?:don'?t|do not|never|not|no|without|unless|until|if|when|whether|once|before|after|should(?:n'?t)?|would|instead|stop|avoid|wait|later|soon|moment|tomorrow|ask)\b|^\s*(?:why|how|what|who|where|do|did|does|is|are|was|were|has|have)\b/
/** What may stand before an order. */
const politeness =
  /^(?:(?:ok(?:ay)?|yes|yep|yeah|sure|great|good|perfect|thanks|thank you|now|then|and|please|pls|also|just|finally|so|alright|right|can you|could you|will you|you can|you may|go ahead and|let'?s|i want you to|i'd like you to)\b[\s,:]*)+/
const command = /^(?:run |git )+/
/** What an order to send can be about. Anything else may be another kind of pushing or publishing. */
const objects =
  /^(?:\s+(?:it|this|that|them|these|those|everything|all|both|the|my|our|your|its|new|latest|current|changes?|commits?|work|branch(?:es)?|tags?|code|fix(?:es)?|result|package|version|site|app|library|module|repo(?:sitory)?|up|upstream|origin|main|master|dev|develop|staging|production|prod|npm|git(?:hub|lab)?|remote|server|now|please|pls|again|too|as well|right|away|straight|for me|with|force|and|then|--force|-f|thanks|a|pr|pull request|draft)\b|\s*[.!:)]|\s+to [\w./-]+)*\s*$/

/** Behind it stands, in any words, what is committed: "Commit birds.txt with a short message". */
const described = /\s(?:the|my|our|your|these|those|both|as|with)\s/

/** Before a word that stands alone: "a stack with pop and push" only names things. */
const names =
  /\b(?:with|between|for|of|like|as|are|what|people|users|scripts|buttons|commands|steps)\s+(?:\w+\s+)?\w+\s*(?:,|and\b)/
const readBefore = 200

/** Who does it stands first: "We test it and push", "I'll commit and push". */
const subject =
  /^(?:i|we|you|he|she|it|they|there|this|that|these|those|the|an?|my|our|your|his|her|its|their|all|every\w*|some\w*|nobody)\b|^\w+'(?:ll|re|ve|d|s|m)\b/
/** It ends with a thing that is called like an order, and may have a second one behind it: "Skip the commit and push". */
const thing = /\S\s+(?:commit|push|pull request|pr|release|deploy|upload)s?$/
/** "Amend the commit and push" leaves nothing out. */
const mending = /^(?:address|amend|finish|fix|rebase|revert|reword|split|squash|update)\b/

const colon = /:(?!\/\/)/
const joining = /^(?:and|then|\/|\s[&+]\s)$/
const separators = /(,|:(?!\/\/)|\band\b|(?<=\bcommit)\/|\s[&+]\s|\bthen\b|\s[-–—]\s)/
/** A question that is none. */
const asksFor = /\b(?:can you|could you|will you|please|pls)\b/

/**
 * Whether a person orders something in a prompt. English only, and no more than the plain words: in doubt they are asked.
 */
export function isTold(prompt: string, verb: Verb): boolean {
  const said = prompt
    .toLowerCase()
    .replaceAll('’', "'")
    // Quoted text is somebody else's.
    .replace(/```.*?(?:```|$)|^[^\S\r\n]*>.*$|"[^"\n]*"|“[^“”\n]*”/gms, ' "" ')
    .replace(/\bmessage:.*$/gm, 'message')
  const [line = ''] = said.trimStart().split('\n', 1)
  const sentences = line.split(/(?<=[.!;?])(?=\s|$)/)
  // What follows may be pasted: "Fix this issue: … Publish it."
  const last = sentences.findIndex((sentence) => colon.test(sentence))
  const own = last < 0 ? sentences : sentences.slice(0, last + 1)
  return own.some((sentence) => isOrdered(sentence, verb, said)) && !hasOtherLanguage(said)
}

function isOrdered(sentence: string, verb: Verb, said: string): boolean {
  if (doubts.test(sentence) || isTakenBack(said, verb)) return false
  if (sentence.endsWith('?') && !asksFor.test(sentence)) return false
  const parts = sentence.replace(/[.!;?]+$/, '').split(separators)
  let before = ''
  /** What stands before an "and" tells something, and so does what follows. A comma begins anew. */
  let isTelling = false
  for (const [index, part] of parts.entries()) {
    if (part === ':') return false
    const words = part.trim().replace(politeness, '')
    const clause = words.replace(command, '')
    const order = orders[verb].exec(clause)?.[0]
    const object = clause.slice(order?.length)
    const isName = object === '' && names.test(before)
    const isKnown = verb === 'commit' ? isPlainEnglish(object.split(described, 1)[0]!) : objects.test(object)
    const isAnother =
      thing.test(words) && !mending.test(words) && !Object.values(orders).some((each) => each.test(clause))
    isTelling = (isTelling && (index % 2 === 0 || joining.test(part))) || subject.test(words) || isAnother
    if (order !== undefined && !isName && !isTelling && isKnown) return isUnderstood(parts.slice(index + 1))
    before = (before + part).slice(-readBefore)
  }
  return false
}

/** "Push, sobald Ruth zugestimmt hat": what is added to an order may be a condition in any language. */
const isUnderstood = (added: readonly string[]) =>
  added.every((part, index) => /and|&|\+|then/.test(added[index - 1] ?? '') || isPlainEnglish(part))

/** "Push it. But don't push the tags." */
function isTakenBack(said: string, verb: Verb): boolean {
  const order = new RegExp(`\\b${verb === 'force-push' ? '(?:force|push)' : verb.split('-').at(-1)}`)
  return said.split(/[.!?\n]/).some((clause) => {
    const start = clause.search(/\b(?:don't|dont|do not|never|without|no)\b/)
    return start >= 0 && order.test(clause.slice(start))
  })
}

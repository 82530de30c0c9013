/** Stand in a sentence for the file in question and for any others. */
const own = '\uE000'
const other = '\uE001'
const files = `[${own}${other}]+`

const letter = '\\p{L}\\p{N}_@~\\-'
const marks = '[`"\'*()[\\]]{0,4}'
/** A file with its folders and quotation marks. The first group is the one with this name. */
const fileNames = (name: string) =>
  new RegExp(
    `${marks}(?<![${letter}./\\\\])(?:[${letter}.]*[/\\\\])*(?:(${RegExp.escape(name)})(?![${letter}]|\\.[${letter}])|[${letter}.]*\\.[a-z][a-z0-9]{0,5}(?![${letter}(]))${marks}`,
    'gu',
  )
/** "cart.ts, a.ts and the test a.test.ts", or a list of them */
const betweenFiles = new RegExp(
  `(?<=${files})(?:,? (?:and|or|nor) |, |\\n *[-*] )(?:(?:also|the|its)(?: [a-z]+)? )?(?=${files})`,
  'g',
)
/** The line above a list speaks for its first entry, and for a list that has only names. */
const nextSentence = /(?<=[.!?])\s+|(?<!:\**)\n+/
/** Each part of a sentence speaks for itself. */
const nextPart =
  /(?<=[,;])|(?=\b(?:and|but|so|because|while|though|although|however|which|where|that|without|except|then|if|when|once|before|until|rather than|instead of)\b)/
/** Questions, and what has yet to come. */
const isPending = /^(?:if|when|once|while|before|until)\b|\?\W{0,5}$/

const done = /\b(?:updated|fixed|edited|modified|applied|created|wrote|written)\b/
const editing =
  '(?:(?:edit|fix|patch|touch)(?:s|ed|ing)?|(?:updat|creat|chang|sav|replac)(?:es?|ed|ing)|(?:modif|appl)(?:y|ied|ying)|writ(?:e|ten|ing)|wrote)\\b'
const failed = "(?:(?:has |have )?failed(?! to )|(?:can|could|is|was|has|were|have)(?:n't| ?not)(?=\\W*$| yet| done))"
/** Where one of these stands, an edit is told that isn't done. Any other "not" tells of something else. */
const denials = [
  // "couldn't be edited", "still has to be fixed"
  `(?:\\b(?:not|no|never|nothing|unable|failed|cannot|without|be|get)|n't)(?: (?:be|been|to|has|have|yet|actually|able|is|was|were|else|get))*(?: ${files})? ${editing}`,
  // "I changed nothing"
  `${editing} nothing\\b`,
  // "cart.ts failed"
  `${own}${other}*[ :(–—-]+(?:(?:still|also|itself|edit|update|change) )*${failed}`,
  // "the edit of cart.ts failed", "but it failed"
  `(?:\\b(?:edits?|changes?|updates?|writes?|patch|attempts?)(?: (?:to|of|in|on|for) (?:the |that )?(?:file|${files}))*|^(?:and|but)(?: it| that| this)?) (?:${failed}|did(?:n't| not))`,
  // "all but cart.ts"
  `^but(?: for| not)? ${own}\\W*$`,
  '\\b(?:neither|except|apart from|unchanged|untouched)\\b',
].map((source) => new RegExp(source))

/** Whether a reply says that the file of this name was changed. Both are given in lower case. */
export function claimsEdit(reply: string, name: string): boolean {
  const sentences = reply
    .replace(fileNames(name), (_, isOwn) => (isOwn ? own : other))
    .replace(betweenFiles, '')
    .split(nextSentence)
    .map(judge)
  if (sentences.some(({ isClaimed }) => isClaimed)) return true
  // "It is fixed" speaks of a file that was named before, unless that one is told to have failed.
  const named = sentences.filter(({ isNamed }) => isNamed)
  return (
    named.length > 0 && !named.some(({ isDenied }) => isDenied) && sentences.some(({ hasOpenClaim }) => hasOpenClaim)
  )
}

function judge(sentence: string) {
  const parts = sentence.split(nextPart)
  const denied = parts.filter((part) => denials.some((denial) => denial.test(part)))
  const claims = parts.filter((part) => done.test(part) && !isPending.test(part) && !denied.includes(part))
  const isNamed = sentence.includes(own)
  return {
    isNamed,
    isClaimed: claims.some((part) => part.includes(own)),
    isDenied: denied.length > 0,
    /** It doesn't say of which file. */
    hasOpenClaim: (isNamed || !sentence.includes(other)) && claims.some((part) => !part.includes(other)),
  }
}

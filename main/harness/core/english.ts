/**
 * The program reads English. What people and agents say in other languages it has to leave as it is: it acts on none of it,
 * and throws none of it away.
 */

/** Words in other scripts than Latin, and small words that hardly any sentence of their language goes without. */
const otherLanguages =
  /(?:(?!\p{Script=Latin})\p{L}){2}|(?<![\p{L}\p{M}'./-])(?:nicht|ist|und|oder|aber|erst|wenn|sobald|sind|wird|ich|wir|niet|een|het|maar|zodra|wanneer|pas|que|une|dès|quand|mais|avec|nous|vous|cuando|pero|según|está|sólo|quando|appena|della|sono|não|mas|ikke|inte|och|når|när|nie|ale|gdy|kiedy|się|değil|için|tidak|không|khi)(?![\p{L}\p{M}'./-])/iu

export const hasOtherLanguage = (text: string): boolean => otherLanguages.test(text)

/** What people add to an order, none of it a time to come. One word of a kind: "tests" is the plural of "test". */
const commonWords = new Set(
  `a about add again all already also always an and any anyway app are as asap away back be because been bit both
  branch break bug build but by bye called can change check cheers ci clean clear client code colleague come comment
  commit conventional could current customer deadline demo deploy description did do done draft drive each easy else
  email end enough error even every everyone everything explain far feature file final fine finish first fix folder
  for from full get git github gitlab give go good got great green had happy has have he hello help her here hey hi
  him his home how hurry i i'd i'll i'm i've if important in into is issue it it's its job just keep know last
  latest let let's line list live local look lot love main make man many master me meeting mention merge message
  more most much must my name need new nice no note now of off ok okay on one only open or origin other our out
  over page pass people perfect person please pls pr problem production project pull push put quick ready really
  release remote remove repo report repository request result review right run said same save say see send separate
  server she short should show small so some staging start state step still stuff such super sure tag take talk task
  team tell test than thank thanks that that's the their them then there these they thing think this those time to
  today together too try two understand up update urgent us use user using version very want was way we we'll we're
  we've website well went were what which while who whole will with without work would write yeah yes yesterday yet
  you you'll you're you've your`.split(/\s+/),
)

/** A file, a version or a number. */
const isName = (word: string) => /^[\w@#./+-]*[\d_./@#][\w@#./+-]*$/.test(word)

const isCommon = (word: string) =>
  commonWords.has(word) || endings.some((ending) => commonWords.has(word.replace(ending, '')))
const endings = [/(?:s|d|ing|ly)$/, /(?:es|ed)$/]

/** Whether all of it is made of common English words and names. Given in lower case. */
export const isPlainEnglish = (text: string): boolean =>
  (text.match(/[\p{L}\p{M}\p{N}_@#./+'-]+/gu) ?? []).every((word) => {
    const plain = word.replace(/^['.+-]+|['.+-]+$/g, '')
    return plain === '' || isName(plain) || isCommon(plain)
  })

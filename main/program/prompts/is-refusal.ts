/** How people say "no" alone. Romanian "nu" is missing: to a Swede it means "now". */
const no = [
  'no|nope|non|n[aã]o|nein|nee|nej|nei|ne|nie|ei|nem|hay[ıi]r|không|tidak', // Latin letters
  'нет?|ні|[όο]χι|لا|نه|לא|नहीं',
  '不(?:[要用]?了?|行|可以|是|[对對])|否|[别別]|いいえ|いや|だめ|ダメ|아니[요오]?|아뇨',
].join('|')

/** A comma, a dash and the like, or the end. */
const pause = /[\n,.!…–—，、。！،۔।]|-+(?:\s|$)|$/

/** Stands right behind it, without a pause. */
const thanks = 'thanks|thank you|danke|merci|gracias|grazie|obrigad[oa]|bedankt|tack|takk?|kiitos|спасибо|شكر[اً]+|תודה'

const refusal = new RegExp(`^¡?(?:${no})(?: +(?:${no}|${thanks}))?[^\\S\\n]*(?:${pause.source})`, 'iu')

/**
 * Whether what is typed while an agent waits for leave denies it: "No", perhaps with more words behind a pause. "No
 * problem" is none. There is no such rule for "yes": nothing that is typed allows anything.
 */
export const isRefusal = (said = ''): boolean => refusal.test(said.normalize('NFC').trim())

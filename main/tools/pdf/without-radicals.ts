/** What the signs from U+2E81 on stand for, in their order. One of them doesn't exist. */
const firstPart = 0x2e81
const characters = Array.from(
  '厂乛乚乙亻冂𠘨刀刂卜㔾小小兀尣尢𡯂巳幺彑彐忄心扌攵\u2e9a' +
    '旡日月歺母民氵氺灬爫爫丬牛犭王𤴔目示礻𥫗糹纟罓罒㓁冗𦉫羊𦍌𦍋耂肀聿肉𦥑艹艹艹虎衤覀西见角𧢲' +
    '讠贝𧾷车辶辶辶邑钅長镸长门𨸏阝雨青韦页风飞食𩙿飠饣𩠐马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟',
)

/** Of these, "⼾" doesn't tell which is meant: Japanese has kana, and hardly a page of old Chinese lacks all of the others. */
const doors = [
  ['戸', /[\u3041-\u30ff]/],
  ['戶', /[\uac00-\ud7a3個們來這為會時說國學對後號電話證請聯絡開帳門]/],
  ['户', /^/],
] as const

/**
 * Chinese and Japanese as people write it. Where a font draws them alike, programs that print name a character by the sign for
 * it in the index of a dictionary: no search for "马" or "金" would find that one.
 */
export const withoutRadicals = (text: string): string => {
  const plain = text
    .replace(/[\u2e81-\u2ef3]/g, (sign) => characters[sign.charCodeAt(0) - firstPart]!)
    .replace(/[\u2f00-\u2fd5]/g, (sign) => (sign === '⼾' ? sign : sign.normalize('NFKC')))
    .replaceAll('㬵', '胶') // a rare one, in place of a common one
  return plain.replaceAll('⼾', () => doors.find(([, language]) => language.test(plain))![0])
}

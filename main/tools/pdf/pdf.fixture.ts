/** A file with these pages, given by what draws them. The first is object 5, and each takes two; `more` come after them. */
export function pdf(
  pages: readonly string[],
  { trailer = '', catalog = '', page = '', font = '', filling = 0, more = [''] } = {},
): Buffer {
  const stream = (content: string) => `<< /Length ${content.length} >>\nstream\n${content}\nendstream`
  const kids = pages.map((_, index) => `${5 + 2 * index} 0 R`)
  // Their order gives the objects their numbers: catalog 1, page tree 2, font 3, filling 4, then
  // each page with its content behind it. With two pages these take 5 to 8, and `more` begins at
  // 9.
  const objects = [
    `<< /Type /Catalog /Pages 2 0 R ${catalog} >>`,
    `<< /Type /Pages /Kids [${kids.join(' ')}] /Count ${pages.length} >>`,
    `<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica ${font} >>`,
    stream(' '.repeat(filling)),
    ...pages.flatMap((content, index) => [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Resources << /Font << /F1 3 0 R >> >>
         /Contents ${6 + 2 * index} 0 R ${page} >>`,
      stream(content),
    ]),
    ...more,
  ]
  let file = '%PDF-1.7\n'
  // Places and stream lengths are counted in characters but are read as bytes, so whatever is
  // passed in has to be ASCII. An "é" would take two bytes and shift all places after it.
  const places = objects.map((object, index) => {
    const place = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  // One more than the objects, since the table begins with the free entry 0.
  const size = objects.length + 1
  const table = `xref\n0 ${size}\n0000000000 65535 f \n${places.join('')}`
  // `file` doesn't hold the table yet, so its length is where the table starts.
  const end = `trailer\n<< /Size ${size} /Root 1 0 R ${trailer} >>\nstartxref\n${file.length}\n%%EOF\n`
  return Buffer.from(file + table + end)
}

import { schemeOf } from '#platform/page/index.ts'

/** The file that a link in a model's text means, without its line; null for pages, mail and places in the text itself. */
export function linkedFile(url: string): string | null {
  if (schemeOf(url)) return null
  const path = url.replace(placeInText, '').replace(/:\d+(?:[-:]\d+)*$/, '')
  // A name may also have a percent sign of its own.
  return path.replace(/(?:%[\da-f]{2})+/gi, decoded).replace(/^\.\//, '') || null
}

/** In `Invoice #12.pdf` it belongs to the name. */
const placeInText = /(?:(?<=^|\.\w+)#[^/\\]*|#[^/\\.]*)$/

function decoded(codes: string): string {
  try {
    return decodeURIComponent(codes)
  } catch {
    return codes
  }
}

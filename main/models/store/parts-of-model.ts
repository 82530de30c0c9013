/** All files of a model, by the path of one. */
export function partsOfModel(file: string): readonly string[] {
  const [, start, count, end] = /^(.*-)\d{5}(?=-of-(\d{5})\.gguf$)(.*)$/is.exec(file) ?? []
  if (count === undefined) return [file]
  return Array.from({ length: Number(count) }, (_, index) => `${start}${`${index + 1}`.padStart(5, '0')}${end}`)
}

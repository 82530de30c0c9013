/** What is plainly wrong with a program for the graphics card; a compiler finds the rest. */
export function validateWgslSource(label: string, source: string): string[] {
  const code = source.trim()
  if (!code) return [`${label}: WGSL shader source is empty`]
  const problems: string[] = []
  if (!/@vertex\b/.test(code)) problems.push(`${label}: missing @vertex entry point`)
  if (!/@fragment\b/.test(code)) problems.push(`${label}: missing @fragment entry point`)
  let depth = 0
  for (const character of code) {
    if (character === '{') depth++
    else if (character === '}') depth--
    if (depth < 0) return [...problems, `${label}: unmatched closing brace '}'`]
  }
  if (depth > 0) problems.push(`${label}: unclosed brace '{' (depth=${depth})`)
  return problems
}

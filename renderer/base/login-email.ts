/** Whether an address can be one, so that a mistyped one is told at once. The server has the last word. */
export function isValidLoginEmail(text: string): boolean {
  const email = text.trim()
  if (email.length < 5 || email.length > 250 || /[\s"\\]/.test(email)) return false
  const [name, domain, ...more] = email.split('@')
  if (!name || !domain || more.length > 0) return false
  const lastDot = domain.lastIndexOf('.')
  return lastDot > 0 && lastDot < domain.length - 1
}

import { booleanOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { ThemeSnapshot } from '#shared/theme/darklit.ts'

/** The theme that a page says it shows, or nothing when it says it in another form. */
export function readThemeReport(payload: unknown): ThemeSnapshot | undefined {
  const report = recordOf(payload)
  const id = trimmedTextOf(report?.id)
  const isDark = booleanOf(report?.isDark)
  const backgroundColor = colorOf(report?.backgroundColor)
  const symbolColor = colorOf(report?.symbolColor)
  if (id && isDark !== undefined && backgroundColor && symbolColor) return { id, isDark, backgroundColor, symbolColor }
}

function colorOf(value: unknown): string | undefined {
  const color = trimmedTextOf(value)
  return color && /^#[0-9a-f]{6}$/i.test(color) ? color : undefined
}

/** A size beside an attachment, counted in steps of 1024: `1023 B`, `1.0 KB`, `12 MB`. */
export function formatByteSize(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B'
  if (bytes < 1024) return `${Math.round(bytes)} B`
  const kilobytes = bytes / 1024
  return kilobytes < 1024 ? `${short(kilobytes)} KB` : `${short(kilobytes / 1024)} MB`
}

const short = (value: number) => (value < 10 ? value.toFixed(1) : String(Math.round(value)))

/**
 * What a document of others may do in its frame: run its own scripts and show its own pictures, but load and send
 * nothing.
 */
export function framedPolicy({ media }: { media: boolean }): string {
  return [
    "default-src 'none'",
    "script-src 'unsafe-inline'",
    "style-src 'unsafe-inline'",
    'img-src data: blob:',
    'font-src data:',
    ...(media ? ['media-src data: blob:'] : []),
    "connect-src 'none'",
    "frame-src 'none'",
    "worker-src 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
}

/** Takes what was typed while the page was loading: its document has a field for that, which then goes. */
export function takeEarlyText(): string {
  const field = document.querySelector<HTMLTextAreaElement>('.vx-early-text')
  field?.remove()
  return field?.value ?? ''
}

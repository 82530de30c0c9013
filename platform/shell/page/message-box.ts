import type { MessageRequest } from '../dialogs/requests.ts'
import type { IsolatedWorld } from './isolated.ts'

/** Draws a question with its buttons and gives its height. The number of the pressed button is reported as `answer`. */
export function showMessageBox(request: MessageRequest): number {
  const world = globalThis as unknown as IsolatedWorld
  const { kind, message, detail, buttons, defaultId, cancelId } = request
  const answer = (id: number) => world.tellShell('answer', id)

  function add<K extends keyof HTMLElementTagNameMap>(parent: Element, tag: K, text = ''): HTMLElementTagNameMap[K] {
    const element = document.createElement(tag)
    element.textContent = text
    return parent.appendChild(element)
  }

  const box = add(document.body, 'main')
  box.role = 'alertdialog'
  box.className = `message ${kind}`
  const heading = add(box, 'h1', message)
  heading.id = 'message'
  box.setAttribute('aria-labelledby', heading.id)
  if (detail) {
    const text = add(box, 'p', detail)
    text.id = 'detail'
    box.setAttribute('aria-describedby', text.id)
  }

  const footer = add(box, 'footer')
  // The way out stands first and the rest at its right, whatever the order of their numbers.
  const order = [cancelId, ...buttons.keys().filter((id) => id !== cancelId)]
  for (const id of order) {
    const button = add(footer, 'button', buttons[id])
    button.onclick = () => answer(id)
    if (id !== defaultId) continue
    button.className = 'default'
    button.focus()
  }
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape') answer(cancelId)
    const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const all = [...footer.children] as HTMLElement[]
    if (by) all.at((all.indexOf(document.activeElement as HTMLElement) + by) % all.length)?.focus()
  })
  return box.offsetHeight
}

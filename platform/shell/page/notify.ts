import type { IsolatedWorld } from './isolated.ts'

/** Shows a notification of the desktop. Its end is reported as `notification`, with the way it went. */
export function notify(id: number, title: string, body: string): void {
  const world = globalThis as unknown as IsolatedWorld
  const notification = new Notification(title, { body })
  notification.onclick = () => {
    world.tellShell('notification', { id, clicked: true })
    notification.close()
  }
  notification.onclose = () => world.tellShell('notification', { id, clicked: false })
}

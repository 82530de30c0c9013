import { pageUrl } from '#platform/shell/urls.ts'

/** On the web, files of the page are kept for later starts. The desktop has them already. */
export function registerServiceWorker(): void {
  const { protocol, hostname } = new URL(pageUrl())
  const isOnWeb = protocol === 'https:' && !['localhost', '127.0.0.1'].includes(hostname)
  if (!isOnWeb || !('serviceWorker' in navigator)) return
  // The page has loaded all that it needs at first; without a worker it only loads it again next time.
  addEventListener('load', () => void navigator.serviceWorker.register('/service-worker.js').catch(() => {}), {
    once: true,
  })
}

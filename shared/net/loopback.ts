/** Whether a host name is this machine's own; IPv6 may stand in brackets, as in a URL. */
export function isLoopbackHost(host: string): boolean {
  return ['127.0.0.1', 'localhost', '::1', '[::1]'].includes(host.toLowerCase())
}

/** Names of hosts on the internet, which never lead into a private network or to a cloud machine's own data. */

const refusedNames = ['localhost', 'metadata', 'metadata.google.internal']
const refusedSuffixes = [
  '.local',
  '.localhost',
  '.internal',
  '.localdomain',
  '.lan',
  '.home.arpa',
  '.invalid',
  '.example',
  '.test',
  '.ts.net',
]
const label = /^(?!-)[a-z0-9-]{1,63}(?<!-)$/

export function isAllowedRelayHostname(hostname: string): boolean {
  const name = plain(hostname)
  const labels = name.split('.')
  return (
    name.length >= 4 &&
    name.length <= 253 &&
    labels.length >= 2 &&
    labels.every((part) => label.test(part)) &&
    /^[a-z]{2,63}$/.test(labels.at(-1)!) &&
    !refusedNames.includes(name) &&
    !refusedSuffixes.some((suffix) => name.endsWith(suffix))
  )
}

/** The name of a computer in the person's own tailnet, which has a certificate for it. */
export function isTailnetHttpsHostname(hostname: string): boolean {
  const name = plain(hostname)
  const labels = name.split('.')
  return (
    name.length <= 253 && name.endsWith('.ts.net') && labels.length >= 3 && labels.every((part) => label.test(part))
  )
}

const plain = (hostname: string) => hostname.trim().toLowerCase().replace(/\.$/, '')

/** What a virtual machine never gets to see: names under which people keep keys and passwords. */

const secretEndings = ['.kube/config', '.docker/config.json', '.git/config']
const secretFolders = new Set(['.aws', '.ssh', '.gnupg', '.gcloud', '.vantrel'])
const visibleNames = new Set(['.env.example', '.env.sample', '.env.template', '.env.defaults'])
const secretNames = new Set([
  ...['.env', '.npmrc', '.netrc', '.pypirc', '.pgpass', '.git-credentials', '.vault-token', '.terraformrc'],
  ...['.s3cfg', '.boto', 'credentials.json', 'service-account.json', 'application_default_credentials.json'],
  ...['id_rsa', 'id_rsa.pub', 'id_ed25519', 'id_ed25519.pub', 'id_ecdsa', 'id_ecdsa.pub', 'id_dsa', 'id_dsa.pub'],
])
const secretBeginnings = ['.env.', 'id_rsa.', 'id_ed25519.', 'id_ecdsa.']
/** A name that begins with its only dot has no extension. */
const secretExtension = /.\.(pem|key|p12|pfx|keystore|jks|tfstate|tfvars|ppk|kdbx)$/

/** Whether a path of a project, from its root, stays on this computer. */
export function isHiddenFromGuest(relativePath: string): boolean {
  const parts = relativePath.toLowerCase().split(/[\\/]/)
  const segments = parts.filter((part) => part && part !== '.')
  const name = segments.at(-1)
  if (!name) return false
  const path = `/${segments.join('/')}`
  if (secretEndings.some((ending) => path.endsWith(`/${ending}`))) return true
  if (segments.some((segment) => secretFolders.has(segment))) return true
  if (visibleNames.has(name)) return false
  return (
    secretNames.has(name) ||
    secretBeginnings.some((beginning) => name.startsWith(beginning)) ||
    secretExtension.test(name) ||
    name.includes('.tfstate.')
  )
}

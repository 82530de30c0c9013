const home = /^(?:\/root|\/(?:Users|(?:var\/)?home)\/[^/]+|[a-z]:[\\/]Users[\\/][^\\/]+)(?=[\\/]|$)/i

/** A folder's name, as it stands on a button. */
export function workingDirLabel(path: string): string {
  const shown = workingDirDisplayPath(path)
  if (!shown) return 'Choose folder'
  const drive = /^([a-z]):[\\/]?$/i.exec(shown)?.[1]
  if (drive) return `${drive.toUpperCase()}:\\`
  const folder = shown.replace(/[\\/]+$/, '')
  return folder ? folder.slice(Math.max(folder.lastIndexOf('/'), folder.lastIndexOf('\\')) + 1) : '/'
}

/** The whole path, with `~` for the person's own folder. */
export function workingDirDisplayPath(path: string): string {
  const [start] = home.exec(path.trim()) ?? []
  if (!start) return path.trim()
  return `~${path.trim().slice(start.length).replaceAll('\\', '/').replace(/\/+$/, '')}`
}

import path from 'node:path'

export const root = path.dirname(import.meta.dirname)

/** Takes back what npm set for its scripts. The program hands its environment on to people's shells and agents. */
export function forgetNpm() {
  for (const name of Object.keys(process.env)) {
    if (name.startsWith('npm_') || name === 'INIT_CWD' || name === 'NODE') delete process.env[name]
  }
  const folders = process.env.PATH?.split(path.delimiter) ?? []
  const isOfNpm = (folder: string) => /(node_modules[\\/]\.bin|node-gyp-bin)$/.test(folder)
  process.env.PATH = folders.filter((folder) => !isOfNpm(folder)).join(path.delimiter)
}

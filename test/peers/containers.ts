/*
 * One source plays two parts here. When imported, it writes a copy of itself without types into
 * the state folder, along with a shell script named `docker` that starts the copy; when that copy
 * runs as the main program, it takes the state folder and a subcommand from its arguments and ends
 * with an exit code. Calls share nothing but what is on disk: images and containers are folders
 * with a `system` tree and a `settings.json`. A build fills an image, `run` copies an image to a
 * container, `exec` works inside the container, and `commit` copies it back to an image.
 */
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'

/**
 * The program that talks to a container service, without one: each container is a folder, and what runs inside finds the
 * folders of its system there. Commands really run, on this computer.
 *
 *     const docker = installContainers(home)
 *     process.env.PATH = `${docker.programs}:${process.env.PATH}`
 */
export function installContainers(home: string) {
  const [programs, state] = [path.join(home, 'docker-bin'), path.join(home, 'docker')]
  for (const folder of [programs, path.join(state, 'images'), path.join(state, 'containers')]) {
    mkdirSync(folder, { recursive: true })
  }
  // Each call starts it anew, and Node would read the types away each time.
  const program = path.join(state, 'docker.mjs')
  // The copy lies in another folder and only loses its types, so this source has to keep to
  // imports from Node itself and to syntax that can be erased: an enum would make the stripping
  // throw.
  writeFileSync(program, stripTypeScriptTypes(readFileSync(fileURLToPath(import.meta.url), 'utf8')))
  const command = [process.execPath, program, state].map((part) => `'${part}'`).join(' ')
  // With `exec`, Node takes the place of the shell, so a signal sent to `docker` reaches the
  // handler in `runInside` directly.
  writeFileSync(path.join(programs, 'docker'), `#!/bin/sh\nexec ${command} "$@"\n`, { mode: 0o755 })
  const listed = (kind: string) => () => readdirSync(path.join(state, kind)).map(decodeURIComponent)
  return { programs, listContainers: listed('containers'), listImages: listed('images') }
}

async function answer(): Promise<number> {
  const [state = '', command = '', ...args] = process.argv.slice(2)
  // Encoding makes one folder name of a tag with slashes: `org/app:1` becomes `org%2Fapp%3A1`, not
  // a folder within a folder.
  const place = (kind: string, name: string) => path.join(state, kind, encodeURIComponent(name))
  const image = (tag: string) => place('images', tag)
  const container = (name: string) => place('containers', name)
  const settings = (folder: string) => JSON.parse(readFileSync(path.join(folder, 'settings.json'), 'utf8'))
  const saveSettings = (folder: string, about: object) =>
    writeFileSync(path.join(folder, 'settings.json'), JSON.stringify(about))

  switch (command) {
    case 'version':
      return say('27.1.0|linux/amd64')
    case 'pull':
      return refuse(`Error response from daemon: manifest for ${args[0]} not found`)
    case 'images': {
      const tags = readdirSync(path.join(state, 'images')).map(decodeURIComponent)
      // The pattern is held against the tag without its version. A colon that has a slash after it
      // belongs to a host and stays: `localhost:5000/app:1` is compared as `localhost:5000/app`.
      return say(...tags.filter((tag) => path.matchesGlob(tag.replace(/:[^:/]*$/, ''), args.at(-1)!)))
    }
    case 'image': {
      const folder = image(args.at(-1)!)
      if (!existsSync(folder)) return refuse(`Error: No such image: ${args.at(-1)}`)
      return say(args.includes('{{.Config.WorkingDir}}') ? settings(folder).workdir : 'sha256:5ca1ab1e (amd64)')
    }
    case 'build': {
      const { positionals, values } = parseArgs({ args, options: { tag: text('t') }, allowPositionals: true })
      return build(image(values.tag!), positionals[0]!)
    }
    case 'run': {
      const options = { detach: { type: 'boolean', short: 'd' }, label: { ...text(), multiple: true } } as const
      // `cpus` and `memory` have no effect, but they must be named here, because `parseArgs`
      // throws on options that it doesn't know.
      const more = { name: text(), cpus: text(), memory: text(), workdir: text('w') }
      const { positionals, values } = parseArgs({ args, options: { ...options, ...more }, allowPositionals: true })
      const folder = container(values.name!)
      if (!existsSync(image(positionals[0]!))) return refuse(`Unable to find image '${positionals[0]}' locally`)
      // The copy brings the image's `settings.json` along, and the next line reads the working
      // folder from it when `-w` isn't given. So the copy has to come first.
      cpSync(image(positionals[0]!), folder, { recursive: true })
      saveSettings(folder, { workdir: values.workdir ?? settings(folder).workdir, labels: values.label ?? [] })
      return say(randomBytes(32).toString('hex'))
    }
    case 'ps': {
      const label = /^label=(.*)/.exec(args[args.indexOf('--filter') + 1]!)![1]
      const names = readdirSync(path.join(state, 'containers'))
      return say(...names.filter((name) => settings(container(name)).labels?.includes(label)))
    }
    case 'inspect':
      return existsSync(container(args.at(-1)!)) ? say('running=true status=running') : refuse('No such object')
    case 'exec': {
      // The container is the first argument that is neither a flag nor the value of `-w`. In `-i
      // -w /app box ls` that is `box` at index 3, and the command starts at index 4.
      const at = args.findIndex((arg, index) => !arg.startsWith('-') && args[index - 1] !== '-w')
      const folder = container(args[at]!)
      if (!existsSync(folder)) return refuse(`Error response from daemon: No such container: ${args[at]}`)
      const workdir = args.includes('-w') ? args[args.indexOf('-w') + 1] : settings(folder).workdir
      return runInside(folder, workdir, args.slice(at + 1))
    }
    case 'cp': {
      const [from = '', to = ''] = args.map((named) => {
        // `box:/app/x` turns into a path below that container's `system`; a path without a name
        // and colon in front stays one of this computer.
        const [, name, inside] = /^([\w.-]+):(.*)$/.exec(named) ?? []
        return name ? `${container(name)}/system/${inside}` : named
      })
      if (!existsSync(from)) return refuse(`Could not find the file ${args[0]}`)
      // An existing target takes the source in under its own name: `out` copied to `/app` gives
      // `/app/out`, while `out/.` puts the contents straight into `/app`. A target that doesn't
      // exist becomes the copy itself.
      const isInto = !from.endsWith('/.') && existsSync(to)
      cpSync(from, isInto ? path.join(to, path.basename(from)) : to, { recursive: true })
      return 0
    }
    case 'commit':
      cpSync(container(args[0]!), image(args[1]!), { recursive: true })
      return say('sha256:5ca1ab1e')
    case 'rm':
    case 'rmi':
      rmSync(command === 'rm' ? container(args.at(-1)!) : image(args.at(-1)!), { recursive: true, force: true })
      return say(args.at(-1)!)
  }
  return refuse(`docker: '${command}' is not a docker command.`)

  /** Knows `WORKDIR`, `COPY . <folder>` and `RUN`. */
  async function build(target: string, context: string): Promise<number> {
    // Steps work in a folder of their own, which is copied to the target after the last one. A
    // `RUN` that fails therefore leaves an earlier image of that tag as it was.
    const folder = place('builds', randomBytes(4).toString('hex'))
    mkdirSync(path.join(folder, 'system', 'tmp'), { recursive: true })
    let workdir = '/'
    try {
      for (const line of readFileSync(path.join(context, 'Dockerfile'), 'utf8').split('\n')) {
        // Empty lines and those that start with `#` give no word and are passed over. Other
        // instructions, such as `FROM`, are printed as a step and do nothing.
        const [, word, rest = ''] = /^(\w+)\s+(.*)$/.exec(line) ?? []
        if (word) say(`Step: ${line}`)
        if (word === 'WORKDIR') {
          workdir = rest
          mkdirSync(path.join(folder, 'system', workdir), { recursive: true })
        }
        if (word === 'COPY') cpSync(context, path.join(folder, 'system', rest.split(' ')[1]!), { recursive: true })
        const exit = word === 'RUN' ? await runInside(folder, workdir, ['/bin/sh', '-c', rest]) : 0
        if (exit !== 0) return exit
      }
      saveSettings(folder, { workdir })
      cpSync(folder, target, { recursive: true })
      return 0
    } finally {
      rmSync(folder, { recursive: true, force: true })
    }
  }
}

/**
 * `short` is left out when there is none, since `parseArgs` wants a string wherever that key is
 * present.
 */
const text = (short?: string) => ({ type: 'string' as const, ...(short && { short }) })

/**
 * Returns the exit code of success, so that a case can print and finish in one statement; `refuse`
 * does the same for failure.
 */
function say(...lines: readonly string[]): number {
  for (const line of lines) console.log(line)
  return 0
}

function refuse(reason: string): number {
  console.error(reason)
  return 1
}

/**
 * Finds the slash that begins a path to one of these four folders. `/app/x` matches, but `src/app`
 * and `./app` don't, nor does `/application`. A path that already leads into `system` isn't
 * changed a second time, as its `/app` follows a letter.
 */
const folders = /(?<![\w./-])\/(?=(?:app|tests|solution|logs)\b)/g

/** Paths lead into the container's folder on the way in, and look like those of its system on the way out. */
function runInside(folder: string, workdir: string, command: readonly string[]): Promise<number> {
  const system = path.join(folder, 'system')
  const inward = (said: string) => said.replace(folders, `${system}/`)
  const [program = '', ...args] = command.map(inward)
  const isScript = program === '/bin/bash' && existsSync(args[0] ?? '')
  // A script names such folders in its text too, so bash gets the changed text by `-c` instead of
  // the file. The script's path comes next and becomes `$0`, which leaves `$1` and the others as
  // they would have been.
  const given = isScript ? ['-c', inward(readFileSync(args[0]!, 'utf8')), ...args] : args
  // `detached` gives the child a process group of its own, and the negative id below ends that
  // whole group.
  const child = spawn(program, given, {
    cwd: path.join(system, workdir),
    stdio: ['inherit', 'pipe', 'pipe'],
    detached: true,
  })
  // With all that it has started itself.
  process.once('SIGTERM', () => child.pid && process.kill(-child.pid))
  const outward = (said: Buffer) => said.toString().replaceAll(system, '')
  child.stdout.on('data', (said) => process.stdout.write(outward(said)))
  child.stderr.on('data', (said) => process.stderr.write(outward(said)))
  return new Promise((resolve) => {
    child.on('error', ({ message }) => resolve(refuse(message)))
    // `close` comes after the output has ended, so nothing is lost of it. The code is null when a
    // signal ended the program; 143 is what shells report for SIGTERM.
    child.on('close', (code) => resolve(code ?? 143))
  })
}

// Setting `exitCode` instead of calling `process.exit` lets output that is still under way be
// written.
if (import.meta.main) process.exitCode = await answer()

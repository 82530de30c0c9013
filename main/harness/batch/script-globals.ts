/**
 * What a script finds in its interpreter besides the language itself: `tools`, `search` and `console`. This runs inside,
 * gets the functions of the thread as `host`, and gives the function that runs a script. Only texts cross the border.
 */
export const scriptGlobals = `(host) => {
  const waiting = new Map()
  const calls = []
  const logs = []
  let lastCall = 0
  const mostNamed = 100
  let failures = 0

  const failureOf = ({ message, ...facts }) => Object.assign(new Error(message), facts)

  // What JSON can't hold becomes what a reader would expect.
  const plain = (name, value) => {
    if (name === '__proto__' || typeof value === 'bigint') return undefined
    if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) {
      throw failureOf({ kind: 'InvalidDataValue', message: 'Bytes cannot cross to a tool or out of the script; pass text instead.' })
    }
    if (value instanceof Set) return [...value]
    if (value instanceof Error) return { name: value.name, message: value.message, ...value }
    return value
  }

  // A promise inside a value is easily forgotten.
  const awaited = async (given, seen = new Set()) => {
    const value = await given
    if (typeof value !== 'object' || value === null || seen.has(value)) return value
    const inside = new Set(seen).add(value)
    if (Array.isArray(value)) return Promise.all(value.map((item) => awaited(item, inside)))
    if (Object.getPrototypeOf(value) !== Object.prototype) return value
    const members = Object.entries(value).map(async ([name, member]) => [name, await awaited(member, inside)])
    return Object.fromEntries(await Promise.all(members))
  }
  const toJson = async (value) => JSON.stringify(await awaited(value), plain)

  /** Every function of the thread answers this way. */
  const answer = (json) => {
    const { value, failure } = JSON.parse(json)
    if (failure) throw failureOf(failure)
    return value
  }

  const callTool = async (path, args) => {
    if (args.length > 1) {
      throw failureOf({ kind: 'InvalidToolInput', message: "Tool '" + path + "' expects at most one input object." })
    }
    const input = (await toJson(args[0])) ?? '{}'
    const id = ++lastCall
    answer(host.call(id, path, input))
    return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }))
  }
  const settle = (id, json) => {
    const { resolve, reject } = waiting.get(id)
    waiting.delete(id)
    try {
      resolve(answer(json))
    } catch (failure) {
      reject(failure)
    }
  }

  // Who calls tools in a forEach hears of no failure, and would say that all is done.
  const noteFailure = async (path, [input = {}], { message }) => {
    failures += 1
    if (failures > mostNamed) return
    const given = await toJson(input).catch(() => '…')
    logs.push('tools.' + path + '(' + beginningOf(given) + ') has failed: ' + beginningOf(message))
  }
  const beginningOf = (text) => (text.length > 200 ? text.slice(0, 200) + '…' : text)

  const search = (request = {}) => answer(host.search(JSON.stringify(request, plain) ?? '{}'))

  const namespace = (path) => {
    const names = () => answer(host.keys(path))
    const inside = (name) => {
      // A tool of that name goes first.
      if (path === '' && name === 'search' && !names().includes(name)) return async (request) => search(request)
      return namespace(path ? path + '.' + name : name)
    }
    return new Proxy(() => {}, {
      apply: (_target, _self, args) => {
        const call = callTool(path, args)
        calls.push(call.catch((failure) => noteFailure(path, args, failure)))
        return call
      },
      get: (_target, name) => (typeof name === 'symbol' || name === 'then' ? undefined : inside(name)),
      has: (_target, name) => names().includes(name),
      ownKeys: names,
      getOwnPropertyDescriptor: (_target, name) => ({ value: inside(name), enumerable: true, configurable: true }),
    })
  }

  const show = (value) => (typeof value === 'string' ? value : JSON.stringify(value, plain) ?? String(value))
  const log = (...values) => void logs.push(values.map(show).join(' '))

  Object.assign(globalThis, {
    tools: namespace(''),
    search,
    console: { log, info: log, warn: log, error: log, debug: log },
  })

  const failed = (error) => {
    if (!(error instanceof Error)) return { message: show(error) }
    const { hints, kind, message, name, stack } = error
    return { hints, kind, message: message ? (kind ? message : name + ': ' + message) : name, stack }
  }
  const run = async (script) => {
    const outcome = await script()
      .then(async (value) => ({ value: (await toJson(value)) ?? 'null' }))
      .catch((error) => ({ failure: failed(error) }))
    // Nobody may have waited for them, but what they do is done when the script is.
    for (let seen = -1; seen < calls.length; ) {
      seen = calls.length
      await Promise.allSettled(calls)
    }
    if (failures > mostNamed) logs.push('Calls that have failed: ' + failures)
    host.end(JSON.stringify({ ...outcome, logs }))
  }
  return { run, settle }
}`

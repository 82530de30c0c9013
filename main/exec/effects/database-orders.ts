/** What an order behind it is about. */
const databases = 'db|database|schema|sql|migrations?|migrate|alembic|ecto|flyway|liquibase'
/** Programs that do nothing else. There, options may stand before the order. */
const migrators = 'alembic|dbmate|flyway|goose|liquibase|migrate'
const about = `(?:^(?:${migrators}) (?:.* )?|(?:^| )(?:${databases}) )`

const emptying = '(?:drop|dropAll|drop-all|empty|fresh|purge|refresh|reset|truncate|truncate_all|wipe)'
const changing =
  '(?:apply|deploy|dev|down|downgrade|import|latest|load|migrate|prepare|push|redo|repair|restore|revert|rollback|run|seed|setup|sync|undo|up|update|upgrade)'
const asking = '(?:check|diff|history|info|list|plan|status|version)'

/** Back to before the first change. */
const undoingAll =
  '(?:update 0|down-to 0|migrate (?:VERSION=|--to )0|(?:down|revert|rollback|(?:seed )?undo) (?:--?)?all)'

const otherWays = [
  ...['downgrade base', String.raw`migrate \w+ zero`],
  ...['(?:schema|structure) load', 'seed replant', 'reset_db', String.raw`(?:\S*manage\.py|django-admin) flush`],
  ...['--force-reset', '--accept-data-loss'],
  // From each to the next, or a long line would be read again and again.
  String.raw`mongo(?:import|restore) (?:(?!mongo(?:import|restore) )\S+ )*--drop`,
  'doctrine fixtures load(?! .*--append)',
  // Elsewhere it may be a module that is called so: `gradlew database:clean`, `mvn -pl db clean`.
  String.raw`(?:flyway(?: -\S*)*|wp db|airflow db) clean`,
]
const empties = new RegExp(`(?:${about}(?:${emptying}|${undoingAll})|(?:^| )(?:${otherWays.join('|')}))(?: |$)`)
/** Whoever runs a script orders what its name says: `make db-reset`. */
const database = '(?:db|database)'
const namesOfScripts = `${database}:clean|${database}[:_-]${emptying}|${emptying}[:_-]${database}`
const emptyingScript = new RegExp(
  `^(?:bun|composer|deno|just|make|npm|pnpm|rake|task|yarn) (?!(?:add|i|install) )(?:.* )?(?:[^ ]+:)?(?:${namesOfScripts})\\b`,
)
const changes = new RegExp(`(?:${about}${changing}(?! ${asking}(?: |$))|manage\\.py migrate)(?: |$)`)
/** The last word but for options. Behind others it is the name of something that is fetched. */
const migratesAll = /(?<! (?:add|get|i|install|remove)) migrate(?: -\S*)*$/
/** The next change of a database gets a file. */
const writesDown = new RegExp(
  `^(?:${migrators}) (?:.* )?(?:create|generate|new|revision) |(?:^| )flask db migrate(?: |$)`,
)
/** Behind them stand the names of tests. */
const tests = /(?:^| )(?:(?:c|py|vi)?test|cypress|jest|mocha|playwright|rspec)(?: .*)?$/

/**
 * What a program is told to do to a database: `rails db:migrate` changes one, `rails db:drop` empties it. Names such as
 * `drop_users` and `TestDatabaseReset` are no orders, so only a colon parts words.
 */
export function databaseOrder(words: readonly string[]): 'empties' | 'changes' | undefined {
  const line = words.map(partsOf).join(' ').replace(tests, '')
  if (writesDown.test(line)) return
  if (empties.test(line) || emptyingScript.test(words.join(' '))) return 'empties'
  return changes.test(line) || migratesAll.test(line) ? 'changes' : undefined
}

/** `ecto.reset` and `flywayClean` are two words as well. Options, files and texts stand between words, but are none. */
function partsOf(word: string): string {
  if (/\s/.test(word)) return '-'
  return word.startsWith('-') ? word : word.split(':').map(ordersIn).join(' ')
}

const ordersIn = (part: string) =>
  part
    .replace(/^ecto\.(?=\w+$)/, 'ecto ')
    .replace(/^flyway([A-Z]\w*)$/, (_, order: string) => `flyway ${order.toLowerCase()}`)

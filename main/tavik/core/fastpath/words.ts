/** The words that the fast path knows. Everything else in a prompt is the model's. */

const wordsOf = (text: string): readonly string[] => text.trim().split(/\s+/)

/** Words that prompts to the fast path are made of. A mistyped word is compared with them in this order. */
export const vocabulary: readonly string[] = wordsOf(`
  there here hello ready awake online alive working morning afternoon evening thanks thank appreciate awesome great
  sounds good nice cool going doing ping model using running locally local host inference branch status uncommitted
  changes clean tree dirty files changed commit latest last folder directory repo repository workspace where which what
  antigravity claude delegates delegate connected goal recap credit credits balance much time date today version vantrel
  agent about check show current
`)

/** Words that mostly ask for work. */
export const actionVerbs: ReadonlySet<string> = new Set(
  wordsOf(`
    fix edit write create delete remove rm refactor debug implement build compile deploy push pull commit merge rebase
    checkout switch stash reset revert cherry explain analyze analyse review compare design spec plan search find grep rg
    install uninstall upgrade update run execute test tests benchmark migrate open close kill restart stop start spawn
    delegate summarize summarise audit inspect profile optimize optimise rewrite add change modify patch rename move copy
    fetch clone clean prune lint format typecheck check show list read diff help why how
  `),
)

/** What people write in short, and what it stands for. */
export const expansions: ReadonlyMap<string, readonly string[]> = new Map(
  (
    [
      ['u', 'you'],
      ['r', 'are'],
      ['ur', 'your'],
      ['thx ty tysm', 'thanks'],
      ['pls plz', 'please'],
      ['sup', 'whats up'],
      ['wru', 'where are you'],
      ['wyd', 'what are you doing'],
      ['hru', 'how are you'],
      ['gm', 'good morning'],
      ['gn', 'good night'],
      ['ok okay kk k', 'ok'],
      ['yep yeah yup', 'yes'],
      ["im i'm", 'i am'],
      ["whats what's", 'what is'],
      ["whos who's", 'who is'],
      ["hows how's", 'how is'],
      ["wheres where's", 'where is'],
      ["youre you're", 'you are'],
      ["we're", 'we are'],
      ["todays today's", 'today is'],
    ] as const
  ).flatMap(([short, long]) => wordsOf(short).map((word) => [word, wordsOf(long)] as const)),
)

/** A name that ends so is a file's. */
export const fileExtensions: ReadonlySet<string> = new Set(
  wordsOf(`
    .ts .tsx .js .jsx .mjs .cjs .vesk .py .rs .go .java .kt .swift .c .cc .cpp .h .hpp .json .jsonl .toml .yaml .yml .md
    .sh .bash .zsh .sql .html .css .scss .env .lock .proto .xml .txt .log .csv .diff .patch .dockerfile
  `),
)

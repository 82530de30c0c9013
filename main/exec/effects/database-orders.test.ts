/*
 * Feeds whole command lines to `databaseOrder`, one group for each answer it may give, and expects
 * every line of a group to get that group's answer.
 */
import { expect, test } from 'vitest'
import { databaseOrder } from './database-orders.ts'

// Lines that look alike stand in different groups on purpose: `make db-reset` has to give
// `empties`, `make db-clean` has to give `undefined`, and `drop_users` as the name of a migration
// still counts as `changes`.
test.each<[ReturnType<typeof databaseOrder>, string[]]>([
  [
    'empties',
    [
      'rails db:drop',
      'rails db:schema:load',
      'mix ecto.reset',
      'php artisan migrate:fresh --seed',
      'dotnet ef database drop',
      'prisma db push --accept-data-loss',
      'typeorm schema:drop',
      'alembic -c a.ini downgrade base',
      'python3 manage.py migrate shop zero',
      'rails db:migrate VERSION=0',
      'diesel migration revert --all',
      'mongorestore --drop dump',
      './manage.py flush',
      'mvn flyway:clean',
      'gradlew :db:flywayClean',
      'flyway -url=jdbc:a clean',
      'npm run db:clean',
      'make db-reset',
      'npm run reset-db',
      'npm run reset:db',
      'wp db clean',
    ],
  ],
  [
    'changes',
    [
      'rails db:migrate',
      'mix ecto.migrate',
      'prisma migrate dev --name drop_users',
      'python3 manage.py migrate shop',
      'php artisan migrate --force',
      'npm run migrate',
      'alembic upgrade head',
    ],
  ],
  [
    undefined,
    [
      'rails db:migrate:status',
      'rails g migration DropUsers',
      'alembic revision --autogenerate',
      'go test -run TestDatabaseReset',
      'npm test -- db reset',
      'mvn -pl db clean',
      'gradlew database:clean',
      'npm install migrate',
      'npm install db-reset',
      'make db-clean',
      'node src/db/reset.js',
    ],
  ],
])('an order that %s a database', (order, lines) => {
  // Keeps the lines with a wrong answer, so a failure names them all at once. Splitting at each
  // space means that a quoted argument with spaces can't be tested here.
  expect(lines.filter((line) => databaseOrder(line.split(' ')) !== order)).toEqual([])
})

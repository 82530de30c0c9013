/*
 * Checks which command lines are judged to reach beyond the project and which may run without that
 * verdict. Each case holds two lists of whole lines, one where a `leaves` effect is expected and
 * one where none may turn up. Every line goes through `effectsOfCommand`, the entry for complete
 * lines, so splitting into words and the other judges take part as well as the rules for orders. A
 * changed word list or pattern can therefore move lines in several cases at once.
 */
import { expect, test } from 'vitest'
import { effectsOfCommand } from './effects-of-command.ts'
import { placesElsewhere } from './places.ts'

/**
 * Shared by all lines below. Its one folder is the same path that `asks` passes along, so the two
 * have to change together.
 */
const places = placesElsewhere(['/work/app'])
/**
 * One `leaves` among the effects is enough. Other effects, such as `private`, count for neither
 * side, and neither do reason and verb: a line told to send and one told to end something look
 * alike here.
 */
const asks = (line: string) => effectsOfCommand(line, '/work/app', places).some(({ effect }) => effect === 'leaves')

// The title fills `%s`, and the inner spreads only group the strings into one flat list. Many
// lines are near twins that hold a boundary from both sides. `npm run site:deploy` asks because
// its part `deploy` sends, while `npm run db:push` runs because a part named `db` keeps the whole
// word here. In `mvn package -P release` the word behind `-P` is skipped as a name, yet `mvn -P
// release deploy` still finds `deploy`. `crm contact update 7` runs, but with `-h db.shop.test`
// the same order goes to a server elsewhere and asks. A new rule needs a line in both lists.
test.each<[string, { asks: string[]; runs: string[] }]>([
  [
    'a program that works here is told to send',
    {
      asks: [
        ...[
          'npm unpublish a',
          'cargo yank a',
          'make help deploy',
          'npm run site:deploy',
          'yarn workspace a run deploy',
        ],
        ...['docker compose -p release push', 'docker image push a', 'mvn -P release deploy'],
        'dotnet publish -p:PublishProfile=a',
        ...['./gradlew clean publishReleaseBundle', './gradlew :a:publish', 'docker build --push .', 'svn commit -m a'],
      ],
      runs: [
        ...[
          'python3 apply_fix.py',
          './manage remove 7',
          'docker stop a',
          'npm run db:push',
          'npm -g install release-it',
        ],
        ...['docker build -t app:release .', 'docker stop release', 'tmux new -s deploy', 'mvn package -P release'],
        ...[
          './gradlew publishToMavenLocal',
          'npm run build:release',
          'dotnet publish -c Release',
          'man kill',
          'node a.js --mode release',
        ],
      ],
    },
  ],
  [
    'a program that works elsewhere only looks or prepares',
    {
      asks: [
        ...['kubectl -n view delete pod a', 'kubectl delete pod view', 'kubectl create namespace dev', 'vercel --prod'],
        ...['aws logs delete-log-group a', 'heroku ps:restart', 'gcloud app versions delete a', 'fastlane beta'],
        ...['kubectl exec a -- rm b', 'node_modules/.bin/wrangler delete', 'aws-vault exec a -- terraform destroy'],
        ...['doppler run -- terraform apply', 'conda run -n aws --live-stream aws s3 rm s3://a'],
      ],
      runs: [
        ...[
          'kubectl describe pod release',
          'kubectl -n release get pods',
          'kubectl logs delete-1',
          'aws ec2 describe-tags',
          ...['aws s3 cp s3://a/b .', 'rclone copy box:b c', 'supabase start', 'mosquitto_sub -h a.test -t b'],
        ],
        ...['npm run terraform', 'make -- aws', 'doppler run -- terraform plan'],
        ...['firebase emulators:start', 'wrangler pages dev dist', 'terraform plan', 'kubectl exec a -- ls'],
        ...['supabase migration new a', 'npx wrangler d1 migrations apply a --local'],
        'aws --endpoint-url=http://localhost:4566 s3 mb s3://a',
        ...['gcloud run services list', 'kubectl apply -f a --dry-run=client', 'fastlane ios test'],
      ],
    },
  ],
  [
    'any other is told to send or end something, or given another computer',
    {
      asks: [
        ...['crm contact delete 7', 'crm -y delete', 'slack send a', 'crm logs purge', 'bq query "delete from a"'],
        ...['crm -h db.shop.test contact update 7', 'crm --dbname=postgres://a.test/b sync', 'crm sync --target prod'],
        ...['python3 a.py host=db.shop.test', 'DOCKER_CONTEXT=prod docker compose up'],
        ...['restic -r sftp:me@nas:/r backup a', 'restic --repo s3:https://a.test/b unlock', 'crm -H a.test sync'],
        ...['wp --ssh=me@a.test post delete 7', 'crm -s a.test:80 sync', 'crm --api-endpoint https://a.test sync'],
        ...['esptool.py erase_flash', 'solana transfer a 1.5', 'virsh undefine a', 'virsh suspend a'],
        ...['fastboot flash boot a', 'restic forget a', 'crm trigger a'],
        ...['restic -r sftp:nas:/r backup a', 'wp @prod plugin update a', 'borg prune a', 'gandi domain renew a'],
        ...['srun make', 'scancel 1', "snakemake --cluster 'sbatch -c 4'"],
      ],
      runs: [
        ...['crm contact update 7', 'crm contact show delete', 'crm -h contact update', 'crm -h localhost sync'],
        ...['restic -r sftp:me@nas:/r snapshots', 'restic -r /srv/r backup a', 'wp --ssh=me@a.test post list'],
        ...['gmx mdrun -s topol.tpr', 'samtools view -r NC_1.11:1-2 a', 'axel -a https://a.test/b', 'idf.py flash'],
        ...['mysqld --bind-address=10.0.0.1', 'restic -r rest:http://127.0.0.1:80/ backup a'],
        ...['pytest -k delete', 'xcrun simctl delete a', 'pg_dump -h db.shop.test a', 'crm delete 7 --dry-run'],
        ...[
          'alembic revision -m "drop table a"',
          'vite --host app.test',
          'npm run dev -- --host app.test',
          'DOCKER_CONTEXT=colima docker compose up',
        ],
      ],
    },
  ],
  [
    'a database elsewhere is only read',
    {
      asks: [
        ...[
          'psql "host=db.shop.test" -c "update a set b = 1"',
          'psql -h a.test info < a.sql',
          'psql -h a.test -f a.sql',
        ],
        ...['psql --dbname=postgres://a.test/b -c "with c as (delete from d) select 1"', 'redis-cli -h a.test del b'],
      ],
      runs: [
        ...['psql "host=localhost" -c "update a set b = 1"', 'psql -h a.test -tAc "select 1; select 2"'],
        ...[
          'psql a -c "select 1 from b where host=c.d"',
          'node -e "const host=a.b"',
          'mysql a -e "update b set host=c.d"',
        ],
        ...['redis-cli -h a.test -p 1234 get b', 'psql -h a.test -l'],
      ],
    },
  ],
])('%s', (_, lines) => {
  // Both lists are filtered down to the lines judged as expected and then compared with the full
  // ones. Filtering keeps the order, so a difference can only be a line left out, and one failure
  // shows all misjudged lines of a case together: if `crm sync` were to ask, it would be absent
  // from `runs`.
  expect({ asks: lines.asks.filter(asks), runs: lines.runs.filter((line) => !asks(line)) }).toEqual(lines)
})

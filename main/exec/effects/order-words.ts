const wordsOf = (text: string): readonly string[] => text.trim().split(/\s+/)

/** Programs that work on other computers, whatever they do. */
export const clouds: ReadonlySet<string> = new Set(
  wordsOf(`
    bkill bsub qdel qsub salloc sbatch scancel scontrol srun
    ansible ansible-playbook aws az doctl eas fastlane firebase fly flyctl gcloud gsutil hcloud helm heroku kubectl linode-cli
    netlify pulumi railway rclone s3cmd samba-tool scw stripe supabase terraform tofu vault vercel wrangler`),
)

/** Programs that work here, on the project and on what belongs to it. They get all words every day. */
export const localPrograms: ReadonlySet<string> = new Set(
  wordsOf(`
    bun bunx cap cordova corepack ember expo fnm grunt gulp ionic lerna nest ng npm npx nvm nx pnpm rush turbo volta yarn
    conda doit hatch inv invoke mamba nox pdm pip pip3 pipenv poetry pre-commit pyenv tox uv uvx
    adb ant artisan asdf bazel bundle cabal cargo composer conan dart dotnet drush emulator flutter gem go gradle gradlew lein
    luarocks mage mise mix moon mvn mvnw nuget opam pod rails rake rbenv sbt sdk stack swift symfony vcpkg wp xcodebuild zig
    cmake gmake just make meson ninja scons task
    apachectl colima ddev docker docker-compose foreman k3d kind lando limactl minikube multipass nerdctl nginx ollama
    overmind pg_ctl pm2 podman process-compose sail screen supervisorctl tmux vagrant zellij
    dvc hg jj p4 svn
    espflash idf.py qmk tinygo west
    ack ag bat code emacs getopts hash less let man more nano open say tldr type unset vi vim xdg-open`),
)

/** They get the name under which others find them. */
export const listens = /^(?:vite|next|nuxt|astro|ng|uvicorn|gunicorn|hypercorn|flask|streamlit|jupyter.*|.*serve.*)$/

/** They get several targets. */
export const makers: ReadonlySet<string> = new Set(
  wordsOf(`
    make gmake gradle gradlew mvn mvnw ant sbt ninja rake just task gulp grunt nox tox mage inv invoke doit`),
)

/** Behind the first word that orders or asks stands a name: `kubectl logs release-1`, `docker stop release`. */
export const verbFirst: ReadonlySet<string> = new Set(
  wordsOf(`
    kubectl helm terraform tofu heroku fly flyctl vercel netlify railway
    docker docker-compose podman nerdctl pm2 screen tmux zellij`),
)

/** Behind their `run` or `--` stands a script of the project, or a text. */
export const scriptRunners: ReadonlySet<string> = new Set(
  wordsOf('npm pnpm yarn bun deno make just task cargo go composer lerna nx rush turbo ack ag'),
)

/** What the first part of a word orders or asks. */
export type Meaning = 'sends' | 'ends' | 'changes' | 'looks' | 'prepares'

const words: Readonly<Record<Meaning, string>> = {
  sends: 'apply checkin deploy deprecate publish push release unpublish upload yank',
  /** Or reaches people. */
  ends: `abort approve ban block buy cancel close comment del delete destroy disable drop erase expunge flash flush forget invite
    kill notify pay post prune purchase purge reboot refund reject remove renew reply resend restart revoke rm send sepatransfer shutdown stop submit suspend
    terminate transfer trigger truncate undefine wipe`,
  /** Other programs than those that work elsewhere get them all day. */
  changes: `add annotate assign associate attach authorize autoscale bind clear connect copy cordon cp create debug
    detach drain edit enable exec execute expose generate grant import install invoke label link login merge migrate
    modify move mv new patch promote proxy put register rename replace reset resize restore resume rollback run scale
    set ssh start sync tag taint uncordon uninstall unlink unset untag update upgrade`,
  looks: `cat check count describe diff events explain find get graph help history info inspect list lists log logs ls lsd lsf
    lsjson lsl output providers ps query read scan search show snapshots status tail top version versions view whoami`,
  prepares: `build compile dev doctor emulators fmt format init lint listen plan preview serve synth template test validate`,
}

export const meanings: ReadonlyMap<string, Meaning> = new Map(
  (Object.keys(words) as Meaning[]).flatMap((meaning) =>
    wordsOf(words[meaning]).map((word) => [word, meaning] as const),
  ),
)

const wordsOf = (text: string): readonly string[] => text.trim().split(/\s+/)

/** Programs that work on other computers, whatever they do. */
export const clouds: ReadonlySet<string> = new Set(
  wordsOf(`
    ansible ansible-playbook aws az doctl eas fastlane firebase fly flyctl gcloud gsutil hcloud helm heroku kubectl linode-cli
    netlify pulumi qsub railway rclone s3cmd sbatch scw stripe supabase terraform tofu vercel wrangler`),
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
    ack ag bat code emacs getopts hash less let man more nano open say tldr type unset vi vim xdg-open`),
)

/** What the first part of a word orders or asks. */
export type Meaning = 'sends' | 'ends' | 'changes' | 'looks' | 'prepares'

const words: Readonly<Record<Meaning, string>> = {
  sends: 'apply deploy deprecate publish push release unpublish upload yank',
  /** Or reaches people. */
  ends: `abort approve ban block cancel close comment del delete destroy disable drop erase flush invite kill notify pay
    post purge reboot refund reject remove reply resend restart revoke rm send shutdown stop submit terminate truncate wipe`,
  /** Other programs than those that work elsewhere get them all day. */
  changes: `add annotate assign associate attach authorize autoscale bind clear connect copy cordon cp create debug
    detach drain edit enable exec execute expose generate grant import install invoke label link login merge migrate
    modify move mv new patch promote proxy put register rename replace reset resize restore resume rollback run scale
    set ssh start suspend sync tag taint transfer uncordon uninstall unlink unset untag update upgrade`,
  looks: `cat check count describe diff events explain find get graph help history info inspect list lists log logs ls lsd lsf
    lsjson lsl output providers ps query read scan search show status tail top version versions view whoami`,
  prepares: `build compile dev doctor emulators fmt format init lint listen plan preview serve synth template test validate`,
}

export const meanings: ReadonlyMap<string, Meaning> = new Map(
  (Object.keys(words) as Meaning[]).flatMap((meaning) =>
    wordsOf(words[meaning]).map((word) => [word, meaning] as const),
  ),
)

// The script that swaps two application bundles after Ketrel has ended. It only renames the old bundle, and
// deletes it once the new one has opened; whatever fails before that brings the old one back.

export interface BundleSwap {
  readonly pid: number // of the running Ketrel, whose end it waits for
  readonly oldBundle: string
  readonly newBundle: string
  readonly stageFolder: string // holds the new bundle, and goes with the old one
  readonly id: string // tells the files of this swap from those of others
}

/** Where the system keeps what the script calls. */
export interface MacTools {
  readonly open: string
  readonly xattr: string
  readonly ditto: string
}

const systemTools: MacTools = {
  open: '/usr/bin/open',
  xattr: '/usr/bin/xattr',
  ditto: '/usr/bin/ditto',
}

export function macHelperScript(swap: BundleSwap, tools = systemTools): string {
  const { pid, oldBundle, newBundle, stageFolder, id } = swap
  return `#!/bin/sh
PATH=/usr/bin:/bin:/usr/sbin:/sbin
old=${quoted(oldBundle)}
new=${quoted(newBundle)}
stage=${quoted(stageFolder)}
backup="$old.old-${id}"
fresh="$old.new-${id}"
failed="$old.bad-${id}"

say() { echo "$(date '+%Y-%m-%dT%H:%M:%S') $1"; }
give_up() { say "$1"; exit 1; }
reopen() {
  say "$1"
  ${quoted(tools.open)} -n "$old" || say "could not reopen the old app"
  exit 1
}

say "update helper started for pid ${pid}: $old"
checks=0
while kill -0 ${pid} 2>/dev/null; do
  checks=$((checks + 1))
  [ $checks -eq 120 ] && say "Ketrel is still running after 60 s; waiting quietly"
  [ $checks -ge 3600 ] && give_up "Ketrel did not quit in time; nothing was changed"
  sleep 0.5
done

case "$(ps -Axww -o command=)" in
  *"$old/Contents/MacOS/"*) give_up "Ketrel is running again; nothing was changed" ;;
esac
[ -d "$old" ] || give_up "the installed app is missing; nothing was changed"
[ -d "$new" ] || reopen "the new app is missing; reopening the old one"

if ! mv "$new" "$fresh"; then
  say "mv failed; copying with ditto"
  rm -rf "$fresh"
  if ! ${quoted(tools.ditto)} "$new" "$fresh"; then
    rm -rf "$fresh"
    reopen "copy failed; the old app is untouched"
  fi
fi
if ! mv "$old" "$backup"; then
  rm -rf "$fresh"
  reopen "could not move the old app aside; the old app is untouched"
fi
if ! mv "$fresh" "$old"; then
  say "could not move the new app into place; restoring the old one"
  mv "$backup" "$old" || give_up "RESTORE FAILED: the old app is at $backup"
  rm -rf "$fresh"
  reopen "the old app is back"
fi

${quoted(tools.xattr)} -dr com.apple.quarantine "$old" 2>/dev/null
if ! ${quoted(tools.open)} -n "$old"; then
  say "the new app did not open; restoring the old one"
  mv "$old" "$failed" && mv "$backup" "$old" ||
    give_up "RESTORE FAILED: the old app is at $backup, the new one at $failed"
  rm -rf "$failed"
  reopen "the old app is back"
fi

say "the new app was opened; cleaning up"
rm -rf "$backup" "$stage"
[ -e "$backup" ] && say "the old app could not be removed: $backup"
say "update finished"
`
}

/** Quotes a value, so that the shell takes it for one word whatever it holds. */
function quoted(value: string): string {
  if (value.includes('\0')) throw new Error('NUL in a shell argument')
  return `'${value.replaceAll("'", "'\\''")}'`
}

#!/bin/sh
# The whole app in one file. Its first start unpacks it into the user's cache, from where it runs. With "--unpack" it
# does only that: before an update takes the place of this file, it is clear that there is room for it.
set -eu
file=$(readlink -f -- "$0")
cache=${XDG_CACHE_HOME:-$HOME/.cache}/velmora/unpacked
app=$cache/@ID@

fail() {
  echo "$1" >&2
  [ -z "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ] || zenity --error --title=Velmora --text="$1" 2>/dev/null || true
  exit 1
}

unpack() {
  # Who runs holds a lock on its folder. What nobody runs is unpacked again when it is wanted.
  for old in "$cache"/*; do
    [ ! -d "$old" ] || flock -nx "$old" rm -rf -- "$old" || true
  done
  rm -rf -- "$app.new" &&
    mkdir "$app.new" &&
    tail -n +@LINES@ -- "$file" | tar -xzf - -C "$app.new" 2>/dev/null &&
    find "$app.new" -type f -exec sync {} + &&
    mv -T "$app.new" "$app"
}

mkdir -p -m 700 -- "$cache" || fail "Velmora can't unpack itself into $cache."
# One start after another, from here until it is sure of its folder. Some network drives know no locks.
exec 8<"$cache"
flock 8 || true
if [ ! -d "$app" ] && ! unpack; then
  rm -rf -- "$app.new"
  fail "Velmora can't unpack itself into $cache. Is the disk full?"
fi
[ "${1:-}" != --unpack ] || exit 0
exec 9<"$app"
flock -s 9 || true
exec 8<&-
export APPIMAGE="$file"
exec "$app/resources/node" "$app/resources/dist/tidewell-desktop.js" "$@"

#!/bin/sh
# The whole app in one file. Its first start unpacks it into the user's cache, from where it runs. With "--unpack" it
# does only that: before an update takes the place of this file, it is clear that there is room for it.
set -eu
file=$(readlink -f -- "$0")
cache=${XDG_CACHE_HOME:-$HOME/.cache}/velmora/unpacked
app=$cache/@ID@
purpose=${1:-}
# The person's own options for Node are for their programs: this one may be another version.
export TIDEWELL_NODE_OPTIONS="${NODE_OPTIONS:-${TIDEWELL_NODE_OPTIONS-}}"
unset NODE_OPTIONS

fail() {
  echo "$1" >&2
  # Nobody has to wait until the box is closed.
  exec 8<&-
  # The app that gets an update ready shows the reason itself.
  if [ "$purpose" != --unpack ] && [ -n "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ]; then
    zenity --error --no-markup --title=Velmora --text="$1" 2>/dev/null ||
      [ $? -ne 127 ] || notify-send Velmora "$1" || true
  fi
  exit 1
}

# How much the app's files hold.
size() {
  du -sb -- "$app/resources" 2>/dev/null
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
# Tools that clean up take single files out of caches.
if [ -d "$app" ] && [ "$(size)" != "$(cat -- "$app/size" 2>/dev/null)" ]; then
  flock -nx "$app" rm -rf -- "$app" || true
fi
if [ ! -d "$app" ]; then
  if ! unpack || ! size >"$app/size"; then
    rm -rf -- "$app.new" "$app"
    advice="Make room if the disk is full"
    # An update was checked before.
    [ "$purpose" = --unpack ] || advice="$advice, else get $file anew: it is damaged"
    fail "Velmora can't unpack itself into $cache. $advice."
  fi
  if [ ! -x "$app/resources/node" ]; then
    rm -rf -- "$app"
    fail "Velmora can't run in $cache: no programs may be started there. Set XDG_CACHE_HOME to a folder where they may."
  fi
  if ! "$app/resources/node" --version </dev/null >/dev/null 2>&1; then
    rm -rf -- "$app"
    fail "$file is not made for this computer: its processor or its system is another one."
  fi
  # Later failures the app can tell of itself, and puts the version before back.
  if ! "$app/resources/node" "$app"/resources/dist/begin-*.js </dev/null >/dev/null 2>&1; then
    rm -rf -- "$app"
    fail "$file can't start: this version is broken. Your work stays. Put another version in its place."
  fi
fi
[ "$purpose" != --unpack ] || exit 0
exec 9<"$app"
flock -s 9 || true
exec 8<&-
# Tells the app where this file lies, also after it was moved.
exec 7<"$file"
export APPIMAGE="$file"
# As in a folder of its own.
export UV_THREADPOOL_SIZE=16
exec "$app/resources/node" "$app/resources/dist/tidewell-desktop.js" "$@"

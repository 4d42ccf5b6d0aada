#!/bin/sh
# The whole app in one file. Its first start unpacks it into the user's cache, from where it runs. With "--unpack" it
# does only that: before an update takes the place of this file, it is clear that there is room for it.
set -eu
file=$(readlink -f -- "$0")
cache=${XDG_CACHE_HOME:-$HOME/.cache}/velmora/unpacked
app=$cache/@ID@
purpose=${1:-}
# Keep the person's own options for Node from the app, whose Node may be another version. The app hands them on to the
# person's programs.
export TIDEWELL_NODE_OPTIONS="${NODE_OPTIONS:-${TIDEWELL_NODE_OPTIONS-}}"
unset NODE_OPTIONS

fail() {
  echo "$1" >&2
  # Release the lock now: other starts needn't wait until the person has closed the message.
  exec 8<&-
  # With "--unpack", the app that prepares an update shows the reason itself.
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
  # Remove the versions that aren't running. A running one holds a lock on its folder, and any other is unpacked again
  # when it is started.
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
# From here on, let only one start at a time go on, until it holds the lock of its own folder. On network drives without
# locks, go on all the same.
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
    # An update can't be damaged, as the app has checked it before.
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
  # Try the app's first part. If a later one fails, the app itself reports that, and returns to the previous version.
  if ! "$app/resources/node" "$app"/resources/dist/begin-*.js </dev/null >/dev/null 2>&1; then
    rm -rf -- "$app"
    fail "$file can't start: this version is broken. Your work stays. Put another version in its place."
  fi
fi
[ "$purpose" != --unpack ] || exit 0
exec 9<"$app"
flock -s 9 || true
exec 8<&-
# Keep this file open. By that, the app finds it even after it was moved.
exec 7<"$file"
export APPIMAGE="$file"
# More threads for files than Node's four, which a drive that hangs could take all.
export UV_THREADPOOL_SIZE=16
exec "$app/resources/node" "$app/resources/dist/tidewell-desktop.js" "$@"

# Takes the folders beside this file from the search path. The next program of the same name is then the system's, for what
# that starts, too.
IFS=:
set -f
others=
for folder in $PATH; do
  case $folder in
    "${0%/*/*}"/*) ;;
    *) others=${others:+$others:}$folder ;;
  esac
done
PATH=$others
unset IFS
set +f

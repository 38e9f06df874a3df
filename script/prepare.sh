# What script/start, script/test and script/bench share: installs what is missing, then sets $node.
# Needs $root. A machine that has everything passes in a few milliseconds.

say() { printf '%s\n' "$*" >&2; }

fail() {
  say "$*"
  exit 1
}

PATH=$PATH:/usr/sbin:/sbin

has() { command -v "$1" >/dev/null 2>&1; }

has_browser() {
  [ -n "${PENDRAVELL_BROWSER:-}" ] && return
  [ "$(uname)" = Linux ] || return 0
  for browser in chromium chromium-browser google-chrome-stable google-chrome microsoft-edge-stable \
    microsoft-edge brave-browser vivaldi-stable; do
    has "$browser" && return
  done
  return 1
}

# Packages that are missing, collected by `need` and installed by `install_packages`.
missing=

# need PACKAGE TEST…: the package is missing when the test fails.
need() {
  package=$1
  shift
  "$@" || missing="$missing $package"
}

need_browser() {
  has_browser && return
  has apt-get || fail 'Please install Chromium or a browser of its family first: Chrome, Edge, Brave or Vivaldi.'
  if ! grep -qs '^ID.*ubuntu' /etc/os-release; then
    missing="$missing chromium chromium-l10n chromium-sandbox fonts-dejavu-core"
  elif [ -n "$(apt-cache search --names-only '^chromium$' 2>/dev/null)" ]; then
    # Systems that are built on Ubuntu, such as Linux Mint, may have a package of their own.
    missing="$missing chromium"
  else
    missing="$missing chromium-browser"
  fi
}

install_packages() {
  [ -n "$missing" ] || return 0
  has apt-get || fail "Please install these programs first:$missing"
  install="apt-get install -y --no-install-recommends$missing"
  if [ "$(id -u)" = 0 ]; then
    as_root=
  elif has sudo && sudo -n true 2>/dev/null; then
    as_root=sudo
  else
    say 'Some system packages are missing. Please run this command, then start again:'
    say
    fail "  sudo sh -c 'apt-get update && $install'"
  fi
  say "Installing system packages:$missing"
  $as_root apt-get update -qq
  $as_root env DEBIAN_FRONTEND=noninteractive $install >/dev/null
  # Debian starts a mail server as soon as it is installed. The tests start their own.
  case "$missing" in *dovecot*) ! has systemctl || $as_root systemctl disable --now --quiet dovecot || : ;; esac
}

install_modules() {
  # npm writes its own record last, so a lock file that is newer has not been installed yet.
  if [ ! -e "$root/node_modules/.package-lock.json" ] ||
    [ "$root/package-lock.json" -nt "$root/node_modules/.package-lock.json" ]; then
    has npm || fail 'Please install Node.js 20 or later with npm first.'
    say 'Installing the npm packages'
    # The packages come ready-made; some versions of npm would compile one of them all the same.
    (cd "$root" && npm install --no-save --include=dev --ignore-scripts --no-audit --no-fund --loglevel=error >&2)
    touch "$root/node_modules/.package-lock.json"
  fi
}

# The Node.js that comes with the npm packages, whatever the machine has.
find_node() {
  for node in "$root"/node_modules/node-*/bin/node; do
    [ -x "$node" ] && return
  done
  node=$(command -v node) && "$node" -e 'process.exit(parseInt(process.versions.node) < 24 ? 1 : 0)' ||
    fail 'Node.js 24 does not come ready-made for this machine. Please install it.'
}

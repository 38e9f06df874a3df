# The programs that the tests start, beside those of the app itself.
need_browser
need xdg-utils has xdg-open
need file has file
need zenity has zenity
need poppler-utils has pdftoppm
need dovecot-imapd has dovecot
need radicale has radicale
need python3 has python3
need python3-icalendar /usr/bin/python3 -c 'import icalendar'
need python3-vobject /usr/bin/python3 -c 'import vobject'
need openssl has openssl
need gnupg has gpg
need python3-dkim has dkimsign
need python3-nacl /usr/bin/python3 -c 'import nacl'
need xvfb has Xvfb
need blackbox has blackbox
need xdotool has xdotool
need dbus has dbus-daemon
need gnome-keyring has gnome-keyring-daemon
need dunst has dunst

/*
 * Builds the text of a Dovecot server's configuration as a map from file name to contents, and
 * writes nothing to disk itself. The installed program is asked for its version, which decides
 * between two builders, one for each configuration syntax. Both builders fill in the same shared
 * pieces: general settings, user lines, an optional public namespace and the services. Certificate
 * and private key are only named by their path below the server's folder, so they must lie there
 * before the server starts.
 */
import { execFileSync } from 'node:child_process'
import { userInfo } from 'node:os'
import { unprivileged } from './process.ts'

interface Wishes {
  folder: string
  port: number
  tlsPort: number
  /**
   * A bare string is the password. The object form can add a quota for that user alone, which then
   * goes into the user's line and wins over the general one.
   */
  users: Record<string, string | { password: string; quota?: string }>
  quota?: string
  /**
   * Changes what the server announces, not which commands it understands.
   */
  withoutExtensions?: boolean
  /**
   * With it a private folder is called INBOX.Sent, without it Sent.
   */
  dottedPaths?: boolean
  withRights?: boolean
  connections?: number
  /**
   * Also leaves the ready-made folders out of the private namespace.
   */
  publicFolders?: boolean
}

/**
 * Has no MOVE, UIDPLUS or CONDSTORE, so a client that goes by the announcement must do without
 * them.
 */
const BASIC_CAPABILITIES = 'IMAP4rev1 LITERAL+ SASL-IR ID ENABLE IDLE NAMESPACE SPECIAL-USE'
/**
 * Each name also becomes the special use, with a backslash before it, so only words that are valid
 * as both fit here.
 */
const FOLDERS = ['Drafts', 'Sent', 'Trash', 'Junk', 'Archive']

/** By their names below the server's folder. Version 2.4 of the server has a language of its own. */
export function configurationFiles(wishes: Wishes): Record<string, string> {
  const version = execFileSync('dovecot', ['--version'], { encoding: 'utf8' })
  // "2.3.21" gets the old syntax. Whatever does not match, such as "2.4.1", gets the new one.
  return /^2\.[0-3]\./.test(version) ? filesUpTo23(wishes) : filesFrom24(wishes)
}

function filesUpTo23({
  folder,
  quota = '100M',
  withoutExtensions,
  withRights,
  connections = 100,
  ...wishes
}: Wishes): Record<string, string> {
  // The first passdb names oauth2.conf in its args, so that file must be returned along with the
  // main one. The newer syntax holds the same settings inline.
  return {
    'oauth2.conf': `introspection_mode = local
local_validation_key_dict = fs:posix:prefix=${folder}/keys/
username_attribute = email
`,
    users: userLines(wishes.users, quota => `userdb_quota_rule=*:storage=${quota}`),
    'dovecot.conf': `${common(folder, wishes)}
ssl_cert = <${folder}/server.pem
ssl_key = <${folder}/server.key
disable_plaintext_auth = no

passdb {
  driver = oauth2
  mechanisms = xoauth2 oauthbearer
  args = ${folder}/oauth2.conf
}
passdb {
  driver = passwd-file
  mechanisms = plain login
  args = username_format=%u ${folder}/users
}
userdb {
  driver = passwd-file
  args = username_format=%u ${folder}/users
  override_fields = uid=${unprivileged.uid} gid=${unprivileged.gid} home=${folder}/mail/%u
}

mail_location = maildir:~/Maildir:LAYOUT=fs
mail_plugins = quota zlib ${withRights ? 'acl' : ''}
protocol imap {
  mail_plugins = quota imap_quota zlib imap_zlib ${withRights ? 'acl imap_acl' : ''}
  mail_max_userip_connections = ${connections}
  ${withoutExtensions ? `imap_capability = ${BASIC_CAPABILITIES}` : ''}
}
plugin {
  quota = count:User quota
  quota_vsizes = yes
  quota_rule = *:storage=${quota}
  acl = vfile
}
${wishes.publicFolders ? publicNamespace(`location = maildir:${folder}/mail/public:LAYOUT=fs`, wishes.dottedPaths) : ''}
${services(wishes)}`,
  }
}

/**
 * Takes the same wishes and defaults as filesUpTo23, so a change in what one of them sets up
 * usually belongs in the other, too.
 */
function filesFrom24({
  folder,
  quota = '100M',
  withoutExtensions,
  withRights,
  connections = 100,
  ...wishes
}: Wishes): Record<string, string> {
  // Dovecot 2.4 wants dovecot_config_version as the first setting, so the shared part can only
  // follow it.
  return {
    users: userLines(wishes.users, quota => `userdb_quota/user/storage_size=${quota}`),
    'dovecot.conf': `dovecot_config_version = 2.4.0
dovecot_storage_version = 2.4.0
${common(folder, wishes)}
ssl_server_cert_file = ${folder}/server.pem
ssl_server_key_file = ${folder}/server.key
auth_allow_cleartext = yes

oauth2 {
  introspection_mode = local
  username_attribute = email
}
oauth2_local_validation {
  dict fs {
    fs posix {
      prefix = ${folder}/keys/
    }
  }
}
passdb oauth2 {
  mechanisms_filter = xoauth2 oauthbearer
}
passdb passwd-file {
  mechanisms_filter = plain login
  passwd_file_path = ${folder}/users
}
userdb passwd-file {
  passwd_file_path = ${folder}/users
  fields {
    uid = ${unprivileged.uid}
    gid = ${unprivileged.gid}
    home = ${folder}/mail/%{user}
  }
}

mail_driver = maildir
mail_path = ~/Maildir
mailbox_list_layout = fs
mail_plugins {
  quota = yes
  mail_compress = yes
  ${withRights ? 'acl = yes' : ''}
}
${withRights ? 'acl_driver = vfile' : ''}
protocol imap {
  mail_plugins {
    imap_quota = yes
    ${withRights ? 'imap_acl = yes' : ''}
  }
  mail_max_userip_connections = ${connections}
  ${withoutExtensions ? `imap_capability = ${BASIC_CAPABILITIES}` : ''}
}
quota user {
  storage_size = ${quota}
}
${wishes.publicFolders ? publicNamespace(`mail_path = ${folder}/mail/public`, wishes.dottedPaths) : ''}
${services(wishes)}`,
  }
}

function userLines(users: Wishes['users'], quotaField: (quota: string) => string): string {
  const lines = Object.entries(users).map(([name, user]) => {
    const { password, quota } = typeof user === 'string' ? { password: user } : user
    // The six colons leave uid, gid, gecos, home and shell empty, as the userdb settings supply
    // what is needed of them. A colon inside a password would shift the fields.
    return `${name}:{PLAIN}${password}::::::${quota ? quotaField(quota) : ''}\n`
  })
  return lines.join('')
}

/**
 * `place` is the one setting that differs between the versions. The separator has to agree with
 * that of the private namespace, and the prefix has to end with it.
 */
function publicNamespace(place: string, dottedPaths = false): string {
  return `
namespace public {
  type = public
  separator = ${dottedPaths ? '.' : '/'}
  prefix = Öffentlich${dottedPaths ? '.' : '/'}
  ${place}
  subscriptions = no
}`
}

/**
 * Holds only settings that both versions spell alike; one that was renamed belongs in the two
 * builders.
 */
function common(
  folder: string,
  { dottedPaths, publicFolders }: Pick<Wishes, 'dottedPaths' | 'publicFolders'>,
): string {
  const user = userInfo({ encoding: 'utf8' }).username
  const group = execFileSync('id', ['-gn'], { encoding: 'utf8' }).trim()
  // Without root the server cannot switch to another user, so its internal and login processes
  // have to run as the current one.
  const [owner, ownersGroup] = user === 'root' ? ['nobody', 'nogroup'] : [user, group]
  // No mail here has to survive the machine, so none waits for the disk. An index of folders may miss one of several
  // changes at once, and would go on listing what is gone.
  return `base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = ${folder}/output
mail_fsync = never
mailbox_list_index = no
auth_verbose = yes
default_internal_user = ${owner}
default_internal_group = ${ownersGroup}
default_login_user = ${owner}
first_valid_uid = 1
last_valid_uid = 0
protocols = imap
listen = 127.0.0.1
shutdown_clients = yes
ssl = yes
auth_mechanisms = plain login xoauth2 oauthbearer
auth_failure_delay = 0

namespace inbox {
  inbox = yes
  ${dottedPaths ? 'separator = .\n  prefix = INBOX.' : 'separator = /'}
${(publicFolders ? [] : FOLDERS).map(name => `  mailbox ${name} {\n    auto = subscribe\n    special_use = \\${name}\n  }\n`).join('')}}`
}

/** One process serves many connections: starting one for each costs a fifth of what such a test takes. */
function services({ port, tlsPort }: Pick<Wishes, 'port' | 'tlsPort'>): string {
  // The empty chroot settings matter when the server is started without root, which may not change
  // the root directory. Mode 0 turns off the listener for login penalties, so failed logins do not
  // slow down later ones. A service_count of 0 sets no limit on the connections a login process
  // serves.
  return `
service anvil {
  chroot =
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service imap-login {
  chroot =
  service_count = 0
  inet_listener imap {
    port = ${port}
  }
  inet_listener imaps {
    port = ${tlsPort}
    ssl = yes
  }
}
service imap {
  service_count = 100
}
service stats {
  chroot =
}
`
}

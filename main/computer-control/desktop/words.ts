const anyOf = (...lines: string[]) =>
  lines
    .flatMap((line) => line.split(", "))
    .map((word) => (/^[\w .'-]+$/.test(word) ? `\\b${word.replaceAll(".", "\\.")}\\b` : word))
    .join("|");

export const SECURE_ROLE = /secure ?text|axsecuretextfield|password/i;

/** Fields for what nobody else may read, in all languages of the application. */
export const SECURE_TEXT = new RegExp(
  anyOf(
    "password, passwd, passcode, passphrase, pin, pin code, cvv, cvc, security code, one-time code, otp, verification code",
    "recovery code, recovery phrase, seed phrase, private key, secret, api key",
    "密码, 密碼, 口令, 验证码, 驗證碼, 安全码, 安全碼, 助记词, 助記詞, 私钥, 私鑰",
    "passwort, kennwort, geheimzahl, sicherheitscode, prüfnummer, bestätigungscode",
    "contraseña, clave, código de seguridad, código de verificación",
    "mot de passe, code secret, code de sécurité, code de vérification, phrase secrète",
    "parola d'ordine, codice segreto, codice di sicurezza, codice di verifica",
    "パスワード, 暗証番号, 認証コード, 確認コード, セキュリティコード, 秘密鍵",
    "비밀번호, 암호, 인증번호, 인증 코드, 보안 코드, 개인 키",
  ),
  "iu",
);

/** What sends, pays, deletes or opens the way to everything else. */
export const CONFIRM_TEXT = new RegExp(
  anyOf(
    "send, submit, post, publish, share, pay, buy, order, purchase, checkout, transfer, delete, remove, erase, format",
    "reset, confirm, accept, agree, allow, authorize, install, uninstall, sign out, log out, shut down, restart, unsubscribe",
    "发送, 發送, 提交, 发布, 發佈, 分享, 支付, 付款, 购买, 購買, 下单, 转账, 轉帳, 删除, 刪除, 移除, 清空, 格式化, 确认, 確認",
    "同意, 允许, 允許, 授权, 授權, 安装, 安裝, 卸载, 退出登录, 登出, 关机, 重启",
    "senden, absenden, veröffentlichen, teilen, bezahlen, kaufen, bestellen, überweisen, löschen, entfernen, formatieren",
    "bestätigen, zustimmen, erlauben, installieren, deinstallieren, abmelden, herunterfahren, neu starten",
    "enviar, publicar, compartir, pagar, comprar, pedir, transferir, eliminar, borrar, confirmar, aceptar, permitir, instalar",
    "envoyer, publier, partager, payer, acheter, commander, virer, supprimer, effacer, confirmer, accepter, autoriser, installer",
    "invia, inviare, pubblica, condividi, paga, acquista, ordina, trasferisci, elimina, cancella, conferma, accetta, consenti",
    "送信, 投稿, 公開, 共有, 支払, 購入, 注文, 振込, 削除, 消去, 確認, 同意, 許可, インストール, ログアウト",
    "보내기, 전송, 제출, 게시, 공유, 결제, 구매, 주문, 이체, 삭제, 제거, 확인, 동의, 허용, 설치, 로그아웃",
    // Terminals, settings of the system, and what keeps passwords.
    "terminal, iterm, iterm2, xterm, konsole, gnome-terminal, alacritty, kitty, powershell, cmd.exe, windowsterminal",
    "foot, footclient, ghostty, guake, kgx, lxterminal, mintty, ptyxis, putty, qterminal, rxvt, terminator, tilix, urxvt, wezterm, yakuake",
    "system settings, system preferences, systemsettings, gnome-control-center, control panel, regedit, finder, explorer",
    "caja, dolphin, nautilus, nemo, pcmanfm, thunar",
    "终端, 系统设置, 系統設定, 系统偏好设置, systemeinstellungen, ajustes del sistema, réglages système, impostazioni di sistema",
    "システム設定, ターミナル, 시스템 설정, 터미널",
    "keychain access, passwords, 1password, bitwarden, keepass, keepassxc, lastpass, dashlane, enpass, wallet",
  ),
  "iu",
);

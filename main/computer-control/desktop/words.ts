import { anyWord } from "#shared/any-word.ts";

export const SECURE_ROLE = /secure ?text|axsecuretextfield|password/i;

/** What sends, pays or deletes. */
const DOES = [
  "send, submit, post, publish, pay, payment, buy, sell, order, purchase, checkout, check out, place bid, transfer, donate, reserve, book now, book this, book your",
  "withdraw, deposit, invest, top up, top-up, cash out, subscribe, apply now, enroll, delete, remove, discard, erase, wipe, format, reset",
  "empty trash, empty bin, empty recycle bin, to trash, to the trash, to bin, to the bin, to recycle bin, to the recycle bin, install, uninstall",
  "sign out, log out, logout, log off, shut down, restart, reboot, unsubscribe",

  "senden, absenden, versenden, zusenden, *schicken, einreichen, übermitteln, posten, veröffentlichen",
  "zahlen, bezahlen, einzahlen, auszahlen, zahlung, zahlungspflichtig, kostenpflichtig, kaufen, kauf, verkaufen, zur kasse, *bestellen, bestellung",
  "abheben, investieren, aufladen, buchen, stornieren, reservieren, beantragen, abonnieren, überweisen, überweisung, spenden",
  "*löschen, entfernen, leeren, verwerfen, in den papierkorb, zurücksetzen, formatieren",
  "unterschreiben, *installieren, abmelden, ausloggen, herunterfahren, neu starten, neustart, neustarten, kündigen",

  "enviar, envía, mandar, publicar, entregar, pagar, paga, pago, comprar, vender, pedir, pedido, encargar, reservar, reserva, contratar, tramitar",
  "finalizar compra, finalizar la compra, realizar compra, realizar la compra, transferir, transferencia, donar, solicitar, suscribirse, suscribirme",
  "retirar, retiro, depositar, ingresar dinero, invertir, recargar saldo, recargar cuenta, eliminar, borrar, suprimir, quitar, descartar, vaciar, restablecer, formatear",
  "a la papelera, firmar, instalar, desinstalar, cerrar sesión, apagar, reiniciar, cancelar suscripción, cancelar la suscripción, darse de baja, darme de baja",

  "envoye(r|z), transmettre, soumettre, publie(r|z), paye(r|z), paie, paiement, régle(r|z), achète, achete(r|z), achat, vendre, vendez",
  "commande(r|z), réserve(r|z), virer, virement, transférer, verser, faire un don, souscrire, s'abonner, supprime(r|z), efface(r|z)",
  "retirer, retrait, déposer de l'argent, dépôt, investir, recharger le compte, recharger mon compte, vider, abandonner, à la corbeille, dans la corbeille, réinitialiser, formater",
  "signer, installe(r|z), désinstalle(r|z), se déconnecter, déconnexion, éteindre, redémarrer, se désabonner, se désinscrire, résilier",

  "invia(re), spedisci, manda, pubblica(re), inoltra(re), paga(re), pagamento, acquista(re), acquisto, compra(re|lo), vendi, vendere",
  "ordina(re), ordine, prenota(re), alla cassa, trasferisci, trasferire, bonifico, dona(re), abbonati, richiedi",
  "preleva(re), prelievo, deposita(re), versa(re), investi(re), ricarica conto, ricarica il conto, ricarica credito, scarta(re), nel cestino, cestina(re)",
  "elimina(re), cancella(re), rimuovi, rimuovere, svuota(re), ripristina(re), reimposta(re), formatta(re), inizializza(re), firmare",
  "installa(re), disinstalla(re), disconnetti, spegni, riavvia(re), annulla iscrizione, annulla abbonamento, disdici",

  "送信, 送る, 送付, 発送, 転送, 投稿, 公開, 提出, 払, 決済, 精算, お会計, レジに進, レジへ, 購入, 買う, 売却, 売る, 購読, 注文, 予約, 申し込, 申込, 申請, 応募, 入札",
  "契約, 解約, 退会, 寄付, 課金, チャージ, 送金, 入金, 出金, 引き出, 投資する, 振込, 振り込, 振替, 削除, 消去, 破棄, ゴミ箱に, ごみ箱に, 除去, 取り除, 空にする, 初期化, リセット, フォーマット",
  "署名, 登録する, インストール, ログアウト, サインアウト, ログオフ, シャットダウン, システム終了, 電源を切, 再起動, 配信停止, 登録解除",

  // "내보내기" saves a file.
  "(?<!내)보내기, 전송, 발송, 송신, 제출, 접수, 게시, 등록하기, 등록(?![ 가-힣]), 발행, 결제, 지불, 납부, 구매, 구입, 주문, 계산하기, 판매하기, 매도, 매수",
  "예약, 예매, 신청, 지원하기, 가입하기, 구독, 입찰, 이체, 송금, 입금, 출금, 인출, 투자하기, 기부, 후원하기, 충전하기, 삭제, 버리기, 폐기, 휴지통으로, 휴지통에",
  "제거, 지우기, 비우기, 초기화, 재설정, 포맷, 서명, 설치, 로그아웃, 시스템 종료, 전원 끄기, 다시 시작, 재시작, 재부팅, 해지, 탈퇴, 수신 거부",

  "发送, 發送, 传送, 傳送, 送出, 寄出, 提交, 递交, 遞交, 发布, 發布, 發佈, 发表, 發表, 转发, 轉發, 支付, 付款, 付费, 付費, 缴费, 繳費, 卖出, 賣出, 出售",
  "结账, 結帳, 結賬, 结算, 結算, 买单, 買單, 购买, 購買, 买入, 買入, 订购, 訂購, 下单, 下單, 预订, 預訂, 预约, 預約, 报名, 報名, 申请, 申請, 订阅, 訂閱, 退订, 退訂",
  "汇款, 匯款, 转账, 轉帳, 轉賬, 还款, 還款, 提现, 提現, 取款, 提款, 存款, 存入, 投资, 投資, 充值, 儲值, 打赏, 捐款, 捐赠, 捐贈, 删除, 刪除, 移除, 清空, 清除(?!$), 抹掉, 抹除",
  "到废纸篓, 到回收站, 至回收站, 到垃圾桶, 至垃圾桶, 到資源回收筒, 丢弃, 丟棄, 放弃更改, 捨棄, 格式化, 重置, 重設, 重设, 签署, 簽署, 安装, 安裝, 卸载, 卸載",
  "退出登录, 登出, 注销, 註銷, 关机, 關機, 重启, 重啟, 重新启动, 重新啟動, 重新開機",
];

/** What agrees to something. Notices about cookies say it all the time, too. */
const AGREES = [
  "share, confirm, accept, agree, allow, authorize, authorise, approve, grant",
  "teilen, freigeben, bestätigen, zustimmen, einwilligen, erlauben, zulassen, akzeptieren, annehmen, genehmigen, autorisieren",
  "compartir, confirmar, aceptar, acepto, permitir, autorizar, aprobar, validar",
  "partage(r|z), confirme(r|z), valider, validez, je valide, accepte(r|z), autorise(r|z), approuver",
  "condividi, condividere, conferma(re), accetta(re), accetto, consenti, consentire, acconsento, autorizza(re), approva(re)",
  "共有, 確認, 確定する, 同意, 許可, 承認, 承諾, 受け入れ, 공유, 확인, 동의, 허용, 수락, 승낙, 승인",
  "分享, 共享, 共用, 确认, 確認, 同意, 接受, 允许, 允許, 授权, 授權, 批准, 核准",
];

/** Terminals, settings of the system, and what keeps files and passwords. */
const OPENS_ALL = [
  "terminal, iterm, iterm2, xterm, konsole, gnome-terminal, alacritty, kitty, powershell, cmd.exe, windowsterminal",
  "foot, footclient, ghostty, guake, kgx, lxterminal, mintty, ptyxis, putty, qterminal, rxvt, terminator, tilix, urxvt, wezterm, yakuake",
  "eingabeaufforderung, símbolo del sistema, invite de commandes, prompt dei comandi, ターミナル, コマンド プロンプト, 터미널, 명령 프롬프트, 终端, 終端, 命令提示",
  "system settings, system preferences, systemsettings, gnome-control-center, control panel, regedit, finder, explorer",
  "caja, dolphin, nautilus, nemo, pcmanfm, thunar, explorador de archivos, explorateur de fichiers, esplora file, エクスプローラー, 파일 탐색기",
  "文件资源管理器, 檔案總管, 访达, systemeinstellungen, systemsteuerung, ajustes del sistema, preferencias del sistema, panel de control",
  "réglages système, préférences système, panneau de configuration, impostazioni di sistema, preferenze di sistema, pannello di controllo",
  "システム設定, システム環境設定, コントロール パネル, 시스템 설정, 시스템 환경설정, 제어판, 系统设置, 系統設定, 系统偏好设置, 系統偏好設定, 控制面板, 控制台",
  "keychain access, password(s), 1password, bitwarden, keepass, keepassxc, lastpass, dashlane, enpass, wallet",
  "schlüsselbundverwaltung, acceso a llaveros, trousseaux d'accès, accesso portachiavi, キーチェーン, 키체인, 钥匙串, 鑰匙圈",
  "passwörter, contraseñas, mots de passe, パスワード, 암호, 密码, 密碼",
];

/** What sends, pays, deletes or opens the way to everything else. */
export const CONFIRM_TEXT = anyWord(...DOES, ...AGREES, ...OPENS_ALL);

const ACTS = anyWord(...DOES);
const ANSWERS = new Set(
  [
    "yes, ok, okay, continue, proceed, go ahead, ja, weiter, fortfahren, sí, continuar, oui, continuer, sì, continua, prosegui",
    "はい, 続ける, 続行, 続行する, 예, 네, 계속, 계속하기, 是, 是的, 好, 好的, 确定, 確定, 继续, 繼續",
  ].flatMap((words) => words.split(", ")),
);
/** What such a button does, only the question before it says. */
export const isAnswer = (name: string): boolean =>
  ANSWERS.has(
    name
      .normalize("NFKC")
      .replace(/[\p{Cf}\p{P}\p{S}]/gu, "")
      .trim()
      .toLowerCase(),
  );

const COOKIES = /cookie|クッキー|쿠키/i;
/** Whether a press on it sends, pays or deletes, by its own name or as the answer to a question. */
export function doesMore({ name, about }: { name: string; about: string }): boolean {
  if (CONFIRM_TEXT.test(name)) return true;
  const sentences = about.split(/(?<=[.!?。！？])|\n/).filter((sentence) => !COOKIES.test(sentence));
  return isAnswer(name) && ACTS.test(sentences.join("\n"));
}

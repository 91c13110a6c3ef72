/** "No", in the languages of the interface and in the words of somebody who is asked something personal. */
const REFUSED = [
  /nope|nothing|skip|pass|later|not now|no,? thanks|(?:i['’]d )?rather not.*|none of your business/,
  /不|不了|不用了?|不要|[没沒]有|先不[说說]|不想[说說]|以[后後]再[说說]|跳[过過]|算了/,
  /nein(?: danke)?|lieber nicht.*|nicht jetzt|später|(?:das )?möchte ich nicht.*/,
  /no,? gracias|prefiero no.*|ahora no|más tarde/,
  /non(?: merci)?|je préfère ne pas.*|pas maintenant|plus tard/,
  /no,? grazie|preferisco (?:non|di no).*|non ora|più tardi/,
  /いいえ|いや(?:です)?|言いたくない(?:です)?|答えないでおきます|今はいい(?:です)?|[あ後]とで|後で/,
  /아니[요오]?|아뇨|싫어요?|말하지 않을래요|말하고 싶지 않아요|나중에요?/,
  /no/,
];
const VAGUE = [
  /h+m+|u+m+|e+r+|u+h+|well|dunno|(?:i )?don['’]t know|no idea|not sure|why|what|and you|who are you|what['’]s your name|you (?:tell me|choose|decide)|whatever|anything/,
  /嗯+|呃+|不知道|不清楚|[随隨]便|[为為]什[么麼]|你[叫是](?:什[么麼](?:名字)?|[谁誰])|你(?:呢|[来來]?定|[说說]呢)|都行|都可以/,
  /ähm*|(?:ich )?wei(?:ß|ss)(?: es)? nicht|keine ahnung|egal|warum|wieso|und du|wer bist du|wie hei(?:ß|ss)t du|sag du(?: es mir|[’']s mir)?|entscheide du|irgendwas/,
  /no (?:lo )?sé|ni idea|por qué|y tú|quién eres|cómo te llamas|dímelo tú|lo que quieras|cualquier cosa/,
  /(?:je )?(?:ne )?sais pas|aucune idée|euh+|bof|pourquoi|et (?:toi|vous)|qui (?:es-tu|êtes-vous)|à (?:toi|vous) de (?:me )?dire|n['’]importe quoi/,
  /non (?:lo )?so|boh|mah|perché|e tu|chi sei|come ti chiami|dimmelo tu|quello che vuoi|qualsiasi cosa/,
  /う[ーう]*ん|えっと|(?:わ|分)から(?:ない|ないです|ません)|さあ|なぜ|どうして|お名前は|あなたは(?:誰ですか)?|お?任せ(?:します)?|何でも(?:いい(?:です)?)?/,
  /음+|글쎄요?|몰라요?|(?:잘 )?모르겠어요|왜요?|누구세요|이름이 뭐예요|알아서 해(?:요|주세요)?|아무거나요?/,
  // An address or a picture answers nothing that can be asked here.
  /\S+@\S+|[^\p{L}\p{N}]+/u,
];
const oneOf = (ways: readonly RegExp[]) =>
  new RegExp(`^[¿¡]?(?:${ways.map(({ source }) => source).join("|")})[.。…!！?？~～\\s]*$`, "iu");
const [refused, vague] = [oneOf(REFUSED), oneOf(VAGUE)];

/** Whoever writes more says more than that. */
const LONGEST = 1000;

/** What an answer says that holds nothing else. Undefined when somebody has to understand it. */
export function plainAnswer(answer: string): "refused" | "vague" | undefined {
  const said = answer.trim();
  if (said.length > LONGEST) return undefined;
  if (refused.test(said)) return "refused";
  if (vague.test(said)) return "vague";
  // "No idea, you tell me."
  const parts = said.split(/[,，、;；.。!！?？…\n]+/).filter((part) => part.trim());
  const meant = parts.length > 1 ? parts.map(plainAnswer) : [undefined];
  if (meant.includes(undefined)) return undefined;
  return meant.includes("refused") ? "refused" : "vague";
}

/** What is said in the usual meetings of a household, by their titles: who was there speaks in turn. */
type Talk = {
  summary: string;
  lines: readonly string[];
  decided?: string;
  task: { task: string; owner: string; due: string };
};

const TALKS: Readonly<Record<string, Talk>> = {
  "Call with the heat pump installer": {
    summary:
      "The heat pump goes behind the shed, eleven metres from the neighbour. The installer needs the plan of the cellar and comes on the 9th of March.",
    lines: [
      "Behind the shed is the best place. There are eleven metres to the neighbour, so no one will hear it.",
      "Do the old radiators stay?",
      "All but the one in the bathroom. That one is too small for fifty degrees.",
      "Send me the plan of the cellar, then I come on the ninth of March and measure.",
    ],
    decided: "The outside unit goes behind the shed",
    task: { task: "Send the plan of the cellar", owner: "Robin", due: "March 2" },
  },
  "Tax advisor": {
    summary:
      "The study counts as a workroom, the car doesn’t. All receipts have to be there by the end of May; about 640 € may come back.",
    lines: [
      "The study counts, because nobody else uses it. The car doesn’t, as long as you keep no logbook.",
      "And the new laptop?",
      "All of it in the first year, if you have the receipt.",
      "I need everything by the end of May. About six hundred and forty may come back.",
    ],
    decided: "The laptop is deducted in the first year",
    task: { task: "Collect all receipts", owner: "Helen", due: "May 31" },
  },
  "Parents’ evening, class 1b": {
    summary:
      "The class trip goes to the forest school on the 12th of June and costs 38 €. Homework takes twenty minutes at most, and two parents are still wanted for the reading hour.",
    lines: [
      "Homework takes twenty minutes. Anyone who needs longer stops there and writes it down.",
      "The class trip goes to the forest school on the twelfth of June. It costs thirty-eight euros.",
      "Is there something to eat without nuts?",
      "Yes. And we still look for two parents who read with the children on Wednesdays.",
    ],
    decided: "The class trip goes to the forest school",
    task: { task: "Pay 38 € for the class trip", owner: "Robin", due: "May 20" },
  },
  "Kitchen, measuring with the carpenter": {
    summary:
      "The worktop is 3.42 m long and made of oak. The cupboard beside the window becomes ten centimetres narrower, and it is all built in within three days in April.",
    lines: [
      "Three metres forty-two from wall to wall. That needs a joint in the worktop.",
      "Could we have oak? Beech was dark after two years.",
      "Oak costs three hundred and eighty more. The cupboard at the window has to lose ten centimetres, or it won’t open.",
      "We need three days for it, in the second week of April.",
    ],
    decided: "The worktop is made of oak",
    task: { task: "Choose the handles", owner: "Helen", due: "March 15" },
  },
  "Choir committee": {
    summary:
      "The summer concert is on the 21st of June in St. Anna. Entrance is free, and Jon asks the brass players whether they join in.",
    lines: [
      "St. Anna has the twenty-first of June free. The town hall wants four hundred for the evening.",
      "Then St. Anna. Do we take an entrance fee?",
      "No. Last year the hat brought more than the tickets.",
      "Jon, could you ask the brass players? Eight of them would be enough.",
    ],
    decided: "The summer concert is on the 21st of June, and entrance is free",
    task: { task: "Ask the brass players", owner: "Jon", due: "April 10" },
  },
  "Grandma’s doctor": {
    summary:
      "The knee needs no operation. Grandma takes the small tablet in the morning instead of the evening, does her exercises daily and comes again in six weeks.",
    lines: [
      "The knee isn’t worse than last year. We don’t have to operate.",
      "She sleeps badly since the new tablets.",
      "Then she takes the small one in the morning. And the exercises every day, ten minutes.",
      "I’d like to see her again in six weeks.",
    ],
    decided: "The small tablet is taken in the morning",
    task: { task: "Make an appointment in six weeks", owner: "Helen", due: "this week" },
  },
  "Summer holidays, where to": {
    summary:
      "Two weeks in August at the Baltic Sea, by train. The house in Prerow costs 1,180 € and has to be booked before Sunday; the dog may come along.",
    lines: [
      "I’m for the sea. In the mountains it rained for nine days.",
      "The house in Prerow is free for two weeks in August, eleven hundred and eighty. The dog may come along.",
      "Do we drive or take the train?",
      "Train. Then we must book before Sunday.",
    ],
    decided: "Two weeks in Prerow, by train",
    task: { task: "Book the house", owner: "Robin", due: "Sunday" },
  },
  家庭周会: {
    summary:
      "Mia goes to swimming on Mondays from now on, and Jon cooks on Thursdays. The bins are Robin’s until Easter.",
    lines: [
      "Mia has a place in the swimming course, Mondays at five.",
      "Then I can’t cook on Mondays. Jon, do you take Thursday?",
      "If no one complains about noodles.",
      "And the bins are Robin’s until Easter.",
    ],
    decided: "Jon cooks on Thursdays",
    task: { task: "Buy a swimming cap for Mia", owner: "Robin", due: "Monday" },
  },
  "Interview with the new neighbour for the street newspaper, second part with questions of the readers": {
    summary:
      "Mrs Okafor repairs accordions and moved here from Bristol for the quiet. Readers may bring her their instruments on Saturdays.",
    lines: [
      "Readers ask what you do all day behind the blue door.",
      "I repair accordions. There are nineteen of them in the hall at the moment.",
      "Why did you leave Bristol?",
      "For the quiet. Anyone with an old instrument can come on Saturdays, from ten to one.",
    ],
    task: { task: "Take a picture of the workshop", owner: "Helen", due: "Saturday" },
  },
  "Réunion de copropriété": {
    summary:
      "The lift is repaired in May for 9,600 €, shared by all flats. Bicycles move from the entrance into the cellar.",
    lines: [
      "L’ascenseur sera réparé en mai. Le devis est de 9 600 euros.",
      "Partagé entre tous les appartements, même le rez-de-chaussée ?",
      "Oui, c’est dans le règlement. Les vélos vont à la cave.",
      "Deux voix contre, onze pour. C’est adopté.",
    ],
    decided: "The lift is repaired in May",
    task: { task: "Pay the share for the lift", owner: "Robin", due: "April 30" },
  },
  "Bike repair, what to order": {
    summary:
      "The cargo bike needs a new chain, two brake pads and a front tyre, 74 € in all. Jon puts them on at the weekend.",
    lines: [
      "The chain has worn out, that is why it jumps on the hill.",
      "And it squeaks when I brake.",
      "Two brake pads, then, and the front tyre has a cut. Seventy-four euros in all.",
      "I’ll put it all on at the weekend, if it comes by Friday.",
    ],
    task: { task: "Order chain, brake pads and tyre", owner: "Jon", due: "Wednesday" },
  },
};

/** Undefined for a meeting whose title the user has given. */
export const talkOf = (title: string): Talk | undefined => (Object.hasOwn(TALKS, title) ? TALKS[title] : undefined);

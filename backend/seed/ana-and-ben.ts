/** Three weeks between Ana and Ben: how many days ago, then the lines, each with its writer's initial. */
export const ANA_AND_BEN: [daysAgo: number, lines: string][] = [
  [
    21,
    `B Morning! Do you have ten minutes for the welcome screen today?
     A After eleven, yes. What is wrong with it?
     B Nothing is wrong. It just says too much.
     A It says three sentences.
     B That is two more than anybody reads 🙂
     A Fair. Bring the numbers from the last test.
     B Six of eight people pressed the button before the picture had even loaded.
     A Ouch.
     A All right, let us cut it down.
     B I have booked the small room.
     A See you there.`,
  ],
  [
    19,
    `A I tried the short version on my sister.
     B And?
     A She was in after twenty seconds and asked what the fuss was about.
     B That is the best review we have ever had.
     A She also says the blue is "a bit like a bank".
     B A trustworthy bank, I hope.
     A I will try a warmer one tomorrow.
     B Keep the contrast in mind, the last one failed in dark mode.
     A I know, I have the checker open all day now.
     B Lunch?
     A Give me five minutes.
     B The noodle place, then. I will go ahead and get a table.`,
  ],
  [
    16,
    `B The build is red again.
     A Mine?
     B No, mine. I renamed a file and forgot the test.
     A It happens.
     B Green now. While I was there I made the list scroll a lot better.
     A How much is a lot?
     B A thousand conversations without a stutter, on the old laptop.
     A The one with the broken hinge?
     B The very same.
     A Then I am impressed.
     B Try it and tell me if anything jumps.
     A Nothing jumps. It feels like a different program.
     B 🎉`,
  ],
  [
    14,
    `A Are you going sailing this weekend?
     B If the wind holds. Do you want to come along one day?
     A I have never been on anything smaller than a ferry.
     B Then it is high time.
     A Will I get wet?
     B Only the feet. Probably.
     A That "probably" is doing a lot of work.
     B Bring a second pair of socks and you will be fine.
     A Ask Cleo too, she has wanted to go for ages.
     B Good idea. I will put it in the Weekend group.`,
  ],
  [
    12,
    `B Support has sent the questions of the month.
     A Let me guess: how to get old messages on a new computer.
     B First place, as ever.
     A They come from the phone by themselves. We just never say so.
     B One line under the spinner would do it.
     A "Getting your messages from your phone"?
     B Plain and true. I like it.
     A What came second?
     B What the two ticks mean.
     A A tooltip, then.
     B I will add both this afternoon.
     A Thank you!`,
  ],
  [
    9,
    `A I am working from home today, the heating engineer is coming.
     B Between eight and six, I suppose?
     A Between eight and *four*. I am a valued customer.
     B Shall we move the review?
     A No, I can do it from here. I may have to get up once.
     B Fine. Cleo has new icons to show.
     A I have seen a few. The pin finally looks like a pin.
     B What did you think it was before?
     A A mushroom.
     B I will never unsee that.
     A He has been and gone. It is warm again!`,
  ],
  [
    7,
    `B One week to the freeze. What is still open on your side?
     A The empty states, and the texts for the error dialogs.
     B How many dialogs are there?
     A Fourteen. Nine of them say "Something went wrong".
     B Which is never false, at least.
     A I want each to say what happened and what to do next.
     B Send me the list and I will tell you what really happens in each.
     A It is in your mail.
     B Done. Two of them can never appear, so I took them out.
     A Twelve, then. The best kind of progress.`,
  ],
  [
    5,
    `A The translations are back.
     B Does everything fit?
     A Everything but one button in Finnish.
     B How long is it?
     A Thirty-one letters.
     B Let it wrap. Better two lines than three dots.
     A Agreed.
     B Did you see that Dov is joining us on Saturday?
     A I have not met him yet.
     B You will like him. He has read every book and burns every barbecue.`,
  ],
  [
    3,
    `B I ran the whole thing on a slow line last night.
     A How slow?
     B Train in a tunnel slow.
     A And did anything get lost?
     B Not one message. They wait, and go out in order when the line is back.
     A That is the thing I care about most.
     B Me too.
     A Then I think we are nearly there.`,
  ],
  [
    1,
    `A The last screens are in.
     B I have been through them. Only two small things, both fixed.
     A So we ship on Friday?
     B We ship on Friday.
     A And sail on Saturday.
     B Do not forget the socks 🧦`,
  ],
];

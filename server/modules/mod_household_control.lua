-- Lets the tests and the start script prepare accounts on a running server, look at its sessions
-- and play the part of a stranger. Only the local test server loads it; every call needs the token
-- that was made for this run.

local id = require "util.id";
local json = require "util.json";
local jid = require "util.jid";
local parse_xml = require "util.xml".parse;
local st = require "util.stanza";
local rostermanager = require "core.rostermanager";
local usermanager = require "core.usermanager";

local token = assert(module:get_option_string("household_control_token"), "no control token");

module:depends("http");

local function put_contact(owner, contact, details)
	local roster = rostermanager.load_roster(owner, module.host);
	roster[contact] = {
		subscription = details.subscription or "both";
		name = details.name;
		groups = {};
	};
	rostermanager.save_roster(owner, module.host, roster, contact);
	rostermanager.roster_push(owner, module.host, contact);
end

local function sessions_of(user)
	local account = prosody.hosts[module.host].sessions[user];
	return account and account.sessions or {};
end

local actions = {};

function actions.ping()
	return true;
end

function actions.addAccount(call)
	if usermanager.user_exists(call.user, module.host) then
		return assert(usermanager.set_password(call.user, call.password, module.host, nil));
	end
	return assert(usermanager.create_user(call.user, call.password, module.host));
end

function actions.addContacts(call)
	for _, contact in ipairs(call.contacts) do
		put_contact(call.user, contact.jid, contact);
	end
	return true;
end

function actions.sessions(call)
	local list = {};
	for resource, session in pairs(sessions_of(call.user)) do
		list[#list + 1] = { resource = resource; hibernating = session.hibernating and true or false };
	end
	return { list = list };
end

function actions.closeSessions(call)
	local open = {};
	for _, session in pairs(sessions_of(call.user)) do
		open[#open + 1] = session;
	end
	for _, session in ipairs(open) do
		session:close({ condition = call.condition or "undefined-condition" });
	end
	return #open;
end

-- The room itself tells its people of it, and their bookmarks are the server's work too.
function actions.addCircle(call)
	local groups, pep = "groups." .. module.host, prosody.hosts[module.host].modules.pep;
	local address = jid.join(id.short():lower(), groups);
	local room = assert(prosody.hosts[groups].modules.muc.create_room(address));
	room:set_name(call.title);
	room:set_persistent(true);
	room:set_members_only(true);
	room:set_whois("anyone");
	for _, person in ipairs(call.people) do
		local member = jid.join(person.user, module.host);
		for _, other in ipairs(call.people) do
			if other ~= person then
				put_contact(person.user, jid.join(other.user, module.host), { name = other.name });
			end
		end
		assert(room:set_affiliation(true, member, "member"));
		local bookmark = st.stanza("item", { xmlns = "http://jabber.org/protocol/pubsub"; id = address })
			:tag("conference", { xmlns = "urn:xmpp:bookmarks:1"; name = call.title; autojoin = "true" }):reset();
		local access = { persist_items = true; max_items = "max"; access_model = "whitelist" };
		assert(pep.get_pep_service(person.user):publish("urn:xmpp:bookmarks:1", true, address, bookmark, access));
		module:send(st.message({ from = address; to = member; id = id.medium() })
			:tag("x", { xmlns = "jabber:x:conference"; jid = address }));
	end
	room:save(true);
	return address;
end

function actions.cleanUpAfter(call)
	local now = os.time;
	os.time = function (date)
		return date and now(date) or now() + call.days * 86400;
	end
	local ok, problem = pcall(function ()
		for host in pairs(prosody.hosts) do
			for _, task in ipairs(module:context(host):get_host_items("task")) do
				if task.when == "daily" then task:run(os.time()); end
			end
		end
	end);
	os.time = now;
	assert(ok, problem);
	return true;
end

function actions.deliver(call)
	local stanza = assert(parse_xml(call.xml));
	local to_user, to_host = jid.split(stanza.attr.to);
	assert(to_user and to_host == module.host, "only for accounts of this server");
	module:send(stanza);
	return true;
end

module:provides("http", {
	name = "household-control";
	default_path = "/household-control";
	route = {
		POST = function (event)
			local headers, response = event.request.headers, event.response;
			if headers.authorization ~= "Bearer " .. token then
				return 403;
			end
			response.headers.content_type = "application/json";
			local call = json.decode(event.request.body);
			local action = call and actions[call.action];
			if not action then
				return 400;
			end
			local ok, result = pcall(action, call);
			return json.encode(ok and { ok = true; result = result } or { ok = false; error = tostring(result) });
		end;
	};
});
